/*
 * Decides which held positions each published article concerns and keeps the outcome as digests in
 * a brand file. A pass finds the pairs of article and position that have no digest yet, routes one
 * article at a time by model or rules, and stores a row for every open position, related or not.
 * Those rows are also the memory of what was weighed, so consuming a digest changes its status and
 * leaves the row in place.
 */
import { createHash } from "node:crypto";
import type { JsonFileForm } from "@plenvaro/core";
import { z } from "zod";
import type { Brand } from "../../assembly/brand.ts";
import { models } from "../../models/feature.ts";
import { profile } from "../../onboarding/profile/feature.ts";
import { organizations } from "../../organizations/feature.ts";
import { type PlaybookRouting, routePlaybookWithDecision } from "./route-playbook.ts";
import { type ActivePosition, normalizeActivePositions, type PlaybookArticle } from "./routing-input.ts";

export interface PublishedPlaybook extends PlaybookArticle {
  /** Of its page on the official site. */
  url: string;
}

/**
 * `status` moves on when a digest is consumed, while `urgency` keeps what the article was at
 * first.
 */
const Digest = z.object({
  id: z.string(),
  /** A position. */
  target_scope_id: z.string(),
  /** "unrelated": the article doesn't concern the position, and is not weighed for it again. */
  status: z.enum(["urgent", "queued", "consumed", "unrelated"]),
  urgency: z.enum(["urgent", "normal"]),
  title: z.string(),
  summary: z.string(),
  why_relevant: z.string(),
  url: z.string(),
  matched_hints: z.array(z.string()),
});

export type PlaybookDigest = z.infer<typeof Digest>;

export interface PlaybookDigests {
  /** Weighs each article once for each held position, a few a call, and gives how many digests it added. */
  digest(articles: readonly PublishedPlaybook[]): Promise<number>;
  /** The urgent ones first. */
  pendingPlaybooks(): PlaybookDigest[];
  consumePlaybook(id: string): void;
}

const FORM: JsonFileForm<PlaybookDigest[]> = { initial: [], parse: (json) => z.array(Digest).parse(json) };
/** Each may cost a call of the model, and a new brand meets the whole library at once. */
const ARTICLES_PER_PASS = 10;
const DECISION_DEADLINE_MS = 20_000;
const URGENT_TAG = "urgent";

export function createPlaybookDigests(brand: Brand, fileName: string): PlaybookDigests {
  const file = brand.openJsonFile(fileName, FORM);
  const idsOnFile = (): Set<string> => new Set(file.read().map(({ id }) => id));

  async function weigh(article: PublishedPlaybook, active_positions: ActivePosition[]): Promise<number> {
    const { vertical, markets, storefront_platform } = brand.server.shared(profile).of(brand.id).brandProfile();
    const facts = { vertical, markets, storefront_platform };
    const { hits } = await routePlaybookWithDecision({
      brand: facts,
      active_positions,
      article,
      models: await deciderOf(brand),
    });
    // Another pass may have weighed it meanwhile.
    const known = idsOnFile();
    // Positions without a hit get a row as well. Without it, the same pair would be due again in
    // the next pass.
    const fresh = active_positions
      .map((position) =>
        digestOf(article, position, hits.find(({ position_id }) => position_id === position.position_id)?.hints),
      )
      .filter(({ id }) => !known.has(id));
    file.write([...file.read(), ...fresh]);
    // With three open positions and one hit, three rows are stored but 1 is returned.
    return fresh.filter(({ status }) => status !== "unrelated").length;
  }

  return {
    async digest(articles) {
      const [positions, known] = [heldPositionsOf(brand), idsOnFile()];
      // Only the positions still without a digest are weighed, so a position that is filled later
      // also gets the older articles.
      const due = articles
        .map((article) => ({ article, open: positions.filter((position) => !known.has(digestId(article, position))) }))
        .filter(({ open }) => open.length > 0);
      let added = 0;
      // The rest waits for the next call: 25 due articles take three passes of 10, 10 and 5.
      for (const { article, open } of due.slice(0, ARTICLES_PER_PASS)) {
        // Stops between articles when the brand is being disposed of. What earlier articles added
        // is already on file.
        brand.disposal.throwIfAborted();
        added += await weigh(article, open);
      }
      return added;
    },

    // Within each of the two groups the digests keep the order of the file.
    pendingPlaybooks: () =>
      ["urgent", "queued"].flatMap((wanted) => file.read().filter(({ status }) => status === wanted)),

    consumePlaybook(id) {
      // The row must stay, since its id is what keeps the article from being weighed again. An
      // unknown id changes no digest.
      file.write(file.read().map((digest) => (digest.id === id ? { ...digest, status: "consumed" } : digest)));
    },
  };
}

function heldPositionsOf({ id, server }: Brand): ActivePosition[] {
  const chart = server.shared(organizations).chartOf(id);
  const members = chart.memberIds();
  const held = chart.positions().map((position) => ({
    position_id: position.id,
    name: position.name.zh,
    roles: members.flatMap((person_id) => chart.assignmentsIn(position, person_id)).map(({ role_id }) => role_id),
  }));
  // A position that nobody holds is left out, as there is no one to read the advice.
  return normalizeActivePositions(held.filter(({ roles }) => roles.length > 0));
}

async function deciderOf(brand: Brand): Promise<PlaybookRouting["models"]> {
  const [brandModels, anchor] = [await brand.use(models), brand.anchor()];
  // Without an anchor or a configured model there is no decider, and the routing falls back on its
  // rules.
  if (!anchor || !brandModels.configured()) return undefined;
  const { id: assignment_id, role_id } = anchor.assignment;
  // Built anew for each article, so the 20 seconds limit one article's decision and not the whole
  // pass.
  const signal = AbortSignal.any([brand.disposal, AbortSignal.timeout(DECISION_DEADLINE_MS)]);
  return {
    decide: (request) => brandModels.gateway().decide({ ...request, signal }),
    meta: { workspace_id: brand.id, assignment_id, role_id, run_id: "playbook_routing", purpose: "classify" },
  };
}

/** By address, so that an article whose text was corrected doesn't come a second time. */
function digestId({ url }: PublishedPlaybook, { position_id }: ActivePosition): string {
  // The position is part of the hash, which gives one article a separate digest for each position.
  return `pbd_${createHash("sha256").update(`${position_id} ${url}`).digest("hex").slice(0, 20)}`;
}

/** Without hints, the article doesn't concern the position. */
function digestOf(article: PublishedPlaybook, position: ActivePosition, hints: string[] | undefined): PlaybookDigest {
  const { title, summary = "", url, tags = [] } = article;
  const isUrgent = tags.includes(URGENT_TAG);
  const waiting = isUrgent ? "urgent" : "queued";
  // Hints that start with "tag:" show a shared topic. Any other hint names the position or one of
  // its roles, which changes the reason given to the reader.
  const isNamed = hints?.some((hint) => !hint.startsWith("tag:"));
  // Missing hints and an empty list differ here. The model can pick a position that no metadata
  // matched; its hints are then `[]`, which still counts as a hit and leaves the digest waiting.
  // Only `undefined` makes it "unrelated".
  return {
    id: digestId(article, position),
    target_scope_id: position.position_id,
    status: hints ? waiting : "unrelated",
    urgency: isUrgent ? "urgent" : "normal",
    title,
    summary,
    why_relevant: isNamed ? `这篇是写给「${position.name}」的` : `这篇讲的和「${position.name}」在做的事有关`,
    url,
    matched_hints: hints ?? [],
  };
}
