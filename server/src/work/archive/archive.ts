/*
 * Lets a person list, search and recall matters, put them away, bring them back and mark them as
 * seen. Reads run through lazy generators: visible matters, latest first, pass the archive filter
 * and end in `find` or in the recall. Changes by a person first check that they may see the
 * matter, then that they may change it. Seen times lie in a store of their own and are joined in
 * when an item is built.
 */
import { ApiError, type ArchiveFilter, type ArchiveItem, type ArchivePort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { matterRunStateOf, isVisibleTo, textMatches, type Matter, type RecallDocument } from "@plenvaro/work";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../../organizations/feature.ts";
import { runs } from "../../runs/feature.ts";
import { changeableBy, viewerOf } from "../access.ts";
import { work as workFeature } from "../feature.ts";
import { openCards, waitingCards } from "../own-cards.ts";
import { documentMaker, snippetOf, visibleMatters, wordsOf } from "./documents.ts";
import { recall } from "./recall.ts";
import { createSeenStore, SEEN_FILE } from "./seen-store.ts";

export interface WorkArchive extends ArchivePort {
  /** Puts away the matters that have been idle for the brand's number of days. */
  archiveIdle(): Matter[];
  /** Who sees a matter hangs on its handoff, so this comes before every read. */
  sweepHandoffs(): Promise<void>;
}

const ARCHIVED_LISTED = 50;
const HITS_LISTED = 20;
const NEWEST_ENTRIES = 50;

export async function createWorkArchive(brand: Brand): Promise<WorkArchive> {
  const { work, settings, handoffs } = await brand.use(workFeature);
  const chart = brand.server.shared(organizations).chartOf(brand.id);
  const seen = createSeenStore(brand.openStore(SEEN_FILE));
  // Where `peek` gives no runs module, the set is empty and no matter counts as running.
  const runningMatters = () =>
    new Set(
      brand
        .peek(runs)
        ?.active()
        .map(({ matter_id }) => matter_id),
    );

  // A matter that is hidden and one that doesn't exist get the same answer, so the error doesn't
  // tell which it was.
  function requireVisible(actor: Actor, id: string): Matter {
    const matter = work.getMatter(id);
    if (matter && isVisibleTo(matter, viewerOf(brand, actor))) return matter;
    throw new ApiError("not_found", "没有这件事（可能已经删了）");
  }

  function itemOf({ person_id }: Actor, matter: Matter): ArchiveItem {
    const { id, kind, status, title, role_id, position_template_id, archived_at } = matter;
    const { summary, last_activity } = matter.context;
    const seen_at = seen.seenAt(person_id, id);
    // Never seen means unread. Seen at 10:00 with the last activity also at 10:00 counts as read;
    // activity at 10:01 makes it unread again.
    const unread = seen_at === undefined || Date.parse(seen_at) < Date.parse(last_activity);
    const { last, blocked } = matterRunStateOf(work.store.listMatterEvents(id, { limit: NEWEST_ENTRIES }));
    const filed = { id, kind, status, title, role_id, position_template_id, archived_at };
    return { ...filed, summary, last_activity, unread, last_run: blocked ? "blocked" : last };
  }

  async function* putAway(
    actor: Actor,
    { position_id, role_id, from, to }: ArchiveFilter = {},
  ): AsyncGenerator<Matter> {
    for await (const matter of visibleMatters(work, viewerOf(brand, actor), to)) {
      // Matters come latest first, so the first one older than `from` ends the walk: the rest are
      // older still. Returning here also saves reading further pages.
      if (from !== undefined && Date.parse(matter.context.last_activity) < Date.parse(from)) return;
      // A closed matter belongs to the archive even if nobody archived it.
      if (matter.archived_at === undefined && matter.status !== "closed") continue;
      if (position_id !== undefined && matter.position_template_id !== position_id) continue;
      if (role_id === undefined || matter.role_id === role_id) yield matter;
    }
  }

  async function* documentsOf(matters: AsyncIterable<Matter>): AsyncGenerator<RecallDocument> {
    const documentOf = documentMaker(work, chart);
    for await (const matter of matters) yield documentOf(matter);
  }

  async function find(actor: Actor, matters: AsyncIterable<Matter>, limit: number, q = ""): Promise<ArchiveItem[]> {
    const words = wordsOf(q);
    const documentOf = documentMaker(work, chart);
    const items: ArchiveItem[] = [];
    for await (const matter of matters) {
      // Making a document reads the matter's timeline, so a plain listing without search words
      // skips it and its items carry no snippet.
      const document = words.length > 0 ? documentOf(matter) : undefined;
      if (document && !textMatches(q, document)) continue;
      items.push({ ...itemOf(actor, matter), ...(document && { snippet: snippetOf(document.body, words) }) });
      // The limit counts hits, not matters looked at. Breaking off also ends the generators
      // upstream, so no further page is fetched.
      if (items.length >= limit) break;
    }
    return items;
  }

  return {
    archived: (actor, { q, limit = ARCHIVED_LISTED, ...filter }) => find(actor, putAway(actor, filter), limit, q),

    search: (actor, { q, limit = HITS_LISTED }) => find(actor, visibleMatters(work, viewerOf(brand, actor)), limit, q),

    async recall(actor, description) {
      // The call reaches the imported function, not this method. Unlike `find`, it reads the
      // actor's whole archive before it ranks anything.
      const { matters, ranked_by } = await recall(brand, actor, description, documentsOf(putAway(actor)));
      return { items: matters.map((matter) => itemOf(actor, matter)), ranked_by };
    },

    archive(actor, id) {
      changeableBy(actor, requireVisible(actor, id));
      if (runningMatters().has(id)) {
        throw new ApiError("conflict", "AI 还在跑这件事，跑完再归档", { details: { reason: "running" } });
      }
      // Only the cards looked up for this person stand in the way here; `archiveIdle` goes by the
      // brand's open cards instead.
      if (waitingCards(brand, actor.person_id).some(({ subject }) => subject.matter_id === id)) {
        throw new ApiError("conflict", "这件事还有卡等你批，批完再归档", { details: { reason: "awaiting" } });
      }
      return { matter: work.archive(id, actor.person_id) };
    },

    unarchive(actor, id) {
      changeableBy(actor, requireVisible(actor, id));
      return { matter: work.unarchive(id, "user", actor.person_id) };
    },

    seen(actor, id) {
      const at = work.now();
      // The visibility check runs while the arguments are evaluated, so a refused matter leaves no
      // mark. The store and the `onSeen` hook get the same time.
      seen.markSeen(actor.person_id, requireVisible(actor, id).id, at);
      brand.server.shared(workFeature).onSeen?.(brand, actor, id, at);
      return { ok: true };
    },

    sweepHandoffs: () => handoffs.sweep(),

    archiveIdle() {
      // Gathered once before the walk, so that each matter costs a set lookup instead of a new
      // query for runs and cards.
      const busy = new Set([...runningMatters(), ...openCards(brand).map(({ subject }) => subject.matter_id)]);
      return work.archiveIdle({ idle_days: settings.get().archive_idle_days, busy: ({ id }) => busy.has(id) });
    },
  };
}
