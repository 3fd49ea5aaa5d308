/*
 * Tries to fill a setup card's blank fields before a person sees it. The target's own research
 * goes first; text fields still blank after it are searched for on the web, and a model picks
 * values out of the hits. Filled fields are left alone by `withProposals`, so a web finding
 * doesn't replace one from the records. Notes and problems are arrays that the steps share and
 * push to, and an error ends up as a failure text beside the fields gathered so far.
 */
import type { Actor, JsonObject } from "@plenvaro/contracts";
import { textOf } from "@plenvaro/contracts/lenient";
import { EXTERNAL_FENCE, jsonObjectInAnswer } from "@plenvaro/contracts/text";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Brand } from "../assembly/brand.ts";
import { models } from "../models/feature.ts";
import { profile } from "../onboarding/profile/feature.ts";
import { runPort } from "../runs/index.ts";
import { freeFields, researchFailure, withProposals } from "./fields.ts";
import type { FieldSource, SetupField, SetupTarget, SetupValues } from "./setup-target.ts";

/** What a search has found out, so that the next card needs none. Brand intake shares it. */
export interface ResearchCache {
  /**
   * Typed as unknown, so whoever reads an entry has to check its shape, as `findingIn` does.
   */
  get(key: string): unknown;
  set(key: string, value: unknown): void;
}

export interface Research {
  fields: SetupField[];
  notes: { text: string; source: FieldSource }[];
  /** Why nothing could be proposed. */
  failure?: string;
}

interface Finding {
  values: Record<string, string>;
  reasons: Record<string, string>;
}

const MOST_HITS = 8;
const ANSWER_TOKENS = 600;
/** The run's matter waits for the card. */
const TIMEOUT_MS = 30_000;
const FROM_WEB: FieldSource = { kind: "web", label: "网上搜到的" };
const FROM_RECORDS: FieldSource = { kind: "records", label: "已有的资料" };

/** Fills in what can be known before a person is asked. It never keeps the card back. */
export async function researchFields(
  brand: Brand,
  {
    target,
    fields,
    actor,
    cache,
  }: { target: SetupTarget; fields: SetupField[]; actor: Required<Actor>; cache: ResearchCache },
): Promise<Research> {
  // Declared outside the `try`, like `researched`, so that what was gathered before an error is
  // still returned. If the search throws, the proposals from the records stay in the fields.
  const notes: Research["notes"] = [];
  const problems: string[] = [];
  let researched = fields;
  let threw: string | undefined;
  try {
    const proposed = (await target.research?.({ note: (text, source) => void notes.push({ text, source }) })) ?? {};
    researched = withProposals(fields, proposed, { noGuess: target.noGuess, source: FROM_RECORDS });
    // Choices, toggles and the target's `noGuess` fields are never searched for. With no blank
    // text field left, the search is skipped altogether.
    const open = freeFields(researched, target.noGuess).filter(({ suggested = "" }) => suggested.trim() === "");
    if (open.length > 0) {
      const { values, reasons } = await searchFor(brand, { target, open, actor, cache, notes, problems });
      researched = withProposals(researched, values, { noGuess: target.noGuess, reasons, source: FROM_WEB });
    }
  } catch (error) {
    threw = messageOf(error);
  }
  // Problems alone don't make a failure. If the records fill one of two free fields and the search
  // finds nothing for the other, there is a problem but no `failure`; after an error there is one
  // in any case.
  const failure = researchFailure(researched, target, threw, problems);
  return { fields: researched, notes, ...(failure !== undefined && { failure }) };
}

/** The hits between the markers of outside text. */
export function fencedHits(hits: readonly JsonObject[], most = MOST_HITS): string {
  // Each part is sanitised with a limit of its own, so a long title can't use up the room of the
  // snippet.
  const part = (text: unknown, limit: number): string => EXTERNAL_FENCE.sanitizeText(textOf(text), limit);
  const lines = hits
    .slice(0, most)
    .map(
      ({ title, url, snippet }, index) =>
        `${index + 1}. ${part(title, 160)} | ${part(url, 200)} | ${part(snippet, 400)}`,
    );
  return [EXTERNAL_FENCE.open, ...lines, EXTERNAL_FENCE.close].join("\n");
}

async function searchFor(
  brand: Brand,
  {
    target,
    open,
    actor,
    cache,
    notes,
    problems,
  }: {
    target: SetupTarget;
    open: SetupField[];
    actor: Required<Actor>;
    cache: ResearchCache;
    notes: Research["notes"];
    problems: string[];
  },
): Promise<Finding> {
  const nothing = { values: {}, reasons: {} };
  const search = await runPort(brand, "webSearch")?.();
  // The models are opened only when there is a web search to feed them.
  const complete = search && (await brand.use(models)).modelFunction();
  const company = brand.server.shared(profile).of(brand.id).companyFacts().legal_name;
  // Without a name, what is found would be somebody else's.
  if (!search || !complete || !company) {
    problems.push("已有的资料里没有，也没上网搜");
    return nothing;
  }

  const query = `${company} ${open.map(({ label }) => label).join(" ")}`;
  // The query is part of the key, so another company name or another set of blank fields searches
  // anew. For target "t", company "Acme" and the label "City" the key is "t:Acme City".
  const key = `${target.id}:${query}`;
  const known = findingIn(cache.get(key));
  // A hit saves both the search and the model call. A finding without any values counts as a hit
  // too, so a fruitless query isn't repeated while the cache holds it.
  if (known) return known;
  const { sources } = await search(query, MOST_HITS);
  if (sources.length === 0) {
    problems.push("网上没搜到");
    return nothing;
  }
  const wanted = open.map((field) => `- ${field.key}：${field.label}`).join("\n");
  // The call ends early when the brand is disposed of or the time is up. If it rejects, nothing is
  // cached and `researchFields` reports the error.
  const { text } = await complete({
    messages: [
      {
        role: "user",
        content: [
          `从下面的材料里找出「${company}」的这几项。只用材料里写明的，找不到就不写。只输出 JSON：{"values": {"键": "值"}, "reasons": {"键": "出处，不超过 40 个字"}}`,
          wanted,
          ...(notes.length > 0 ? [EXTERNAL_FENCE.fencePayload(notes.map((note) => note.text).join("\n"))] : []),
          fencedHits(sources),
        ].join("\n\n"),
      },
    ],
    max_output_tokens: ANSWER_TOKENS,
    meta: { ...actor, run_id: `setup_${target.id}`, purpose: "extraction" },
    signal: AbortSignal.any([brand.disposal, AbortSignal.timeout(TIMEOUT_MS)]),
  });
  const finding = findingIn(jsonObjectInAnswer(text));
  if (finding) cache.set(key, finding);
  else problems.push("搜到的材料没读懂");
  return finding ?? nothing;
}

/**
 * Gives nothing unless `values` is an object, which tells an unreadable answer from one that
 * merely found nothing. Missing reasons become an empty record.
 */
function findingIn(value: unknown): Finding | undefined {
  const { values, reasons } = (value ?? {}) as { values?: unknown; reasons?: unknown };
  return typeof values === "object" && values !== null
    ? { values: textsIn(values), reasons: textsIn(reasons) }
    : undefined;
}

/**
 * Drops entries that aren't text instead of converting them: { a: "x", b: 3 } becomes { a: "x" }.
 * Arrays give an empty record.
 */
export function textsIn(value: unknown): Record<string, string> & SetupValues {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return {};
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, text]) => (typeof text === "string" ? [[key, text]] : [])),
  );
}
