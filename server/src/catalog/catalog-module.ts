/*
 * Builds one brand's catalogue and answers questions about it: which entries resemble a request,
 * which pairs are doubled, and who may change one. Schedules, workflows and the sources from the
 * slots feed a single index, whose store is opened from the brand's catalogue file. Reads go
 * through that index, except the similarity check for workflows, which looks at running instances
 * instead. Superseding and restoring first check the actor's right, then change the index, then
 * log an event and read the entry again for the answer.
 */
import { ApiError, holdsOwnerRole, type CatalogPort } from "@plenvaro/api";
import type { CatalogListPort } from "@plenvaro/api/routes/catalog";
import { CATALOG_FILE } from "@plenvaro/catalog/migrations";
import {
  createCatalog,
  findDuplicates,
  findSimilar,
  matchesText,
  SqliteCatalogStore,
  type CatalogEntry,
  type CatalogSource,
} from "@plenvaro/catalog/standing";
import { isApprovedApproval, type Actor, type JsonObject } from "@plenvaro/contracts";
import { SYSTEM_ASSIGNMENT, UNFINISHED_INSTANCE, UNFINISHED_TASK } from "@plenvaro/schedule/scheduling";
import type { ExistingTool } from "@plenvaro/secretary";
import type { Brand } from "../assembly/brand.ts";
import { schedule } from "../schedule/feature.ts";
import { scheduleEntry, workflowEntries } from "./entries.ts";
import type { CatalogSlots } from "./feature.ts";
import { promotedEntryOf } from "./promotion.ts";

export interface CatalogModule extends CatalogPort, CatalogListPort {
  /** What the company or this person has that may do the job already. */
  existingTools(person_id: string, text: string): Promise<ExistingTool[]>;
  /** The pairs of look-alikes in which this person has a share, and for which nobody gave a reason. */
  doubledWork(person_id: string): Promise<JsonObject[]>;
  /** Does nothing for any other card than an approved promotion. */
  applyPromotion(card_id: string): void;
}

/** A request is a sentence and a title is not, so they have fewer words in common than two titles. */
const TOOL_THRESHOLD = 0.5;
/**
 * Cut off after the filter on the person, so that pairs of others take no places. Of eight pairs
 * with six of this person's, the first five are returned.
 */
const PAIRS_IN_REVIEW = 5;

export async function createCatalogModule(brand: Brand, slots: CatalogSlots): Promise<CatalogModule> {
  const { id: workspace_id, server, clock } = brand;
  const { scheduler, workflows } = await server.shared(schedule).open();
  // The spread copies the slots' list at this moment, so a source pushed after the module was
  // built doesn't reach this brand's index.
  const sources: CatalogSource[] = [
    // Nobody could reuse a task that has ended, or one of the server's own.
    () =>
      scheduler
        .list({ workspace_id, state: UNFINISHED_TASK })
        .filter(({ assignment_id }) => assignment_id !== SYSTEM_ASSIGNMENT)
        .map(scheduleEntry),
    () => workflowEntries(workflows.list({ workspace_id })),
    ...slots.sources.map((source) => () => source(brand)),
  ];
  const index = createCatalog({ clock, sources, store: new SqliteCatalogStore(brand.openStore(CATALOG_FILE)) });
  // Asks the index anew at each call, so two awaits in one method may see different states.
  const entries = () => index.list(workspace_id);
  const log = (type: string, entry_id: string, by: Actor | undefined, payload: JsonObject): void => {
    const actor = by ? { kind: "person" as const, id: by.person_id } : { kind: "system" as const, id: "catalog" };
    brand.events.append({ type, actor, subject: { type: "catalog_entry", id: entry_id }, payload });
  };

  // Also serves to return an entry after a change, since it reads the list again.
  async function requireEntry(id: string): Promise<CatalogEntry> {
    const entry = (await entries()).find((candidate) => candidate.id === id);
    if (!entry) throw new ApiError("not_found", `目录里没有这一条：${id}`);
    return entry;
  }

  async function requireOwn(actor: Actor, id: string): Promise<void> {
    // An unknown id fails as not found before any right is considered. The role is looked up only
    // for somebody who doesn't own the entry.
    if ((await requireEntry(id)).owner === actor.person_id || holdsOwnerRole(server, actor)) return;
    throw new ApiError("forbidden", "只有建它的人或品牌负责人能改这一条");
  }

  /** A workflow is there to be started again and again. It is a duplicate only while it runs for the same subject. */
  const runningFor = (target: string | undefined): CatalogEntry[] =>
    workflowEntries(
      workflows
        .list({ workspace_id, state: UNFINISHED_INSTANCE })
        .filter(({ subject }) => `${subject.type}:${subject.id}` === target),
    );

  return {
    // The workspace comes last in the spread, so it replaces one that the entry may carry.
    record: (entry) => index.record({ ...entry, workspace_id }),
    // A workflow query with the target `task:7` is compared only with unfinished instances whose
    // subject has type `task` and id `7`. Without a target it matches none, because the composed
    // text never equals undefined.
    findSimilar: async (query) =>
      findSimilar({ ...query, workspace_id }, query.kind === "workflow" ? runningFor(query.target) : await entries()),
    noteDuplicate({ entry_id, similar_to, reason }) {
      index.note({ workspace_id, entry_id, similar_to: [similar_to], reason_for_duplicate: reason });
      log("catalog.duplicate_kept", entry_id, undefined, { similar_to, reason });
    },
    list: async ({ kind, text = "" }) =>
      (await entries()).filter((entry) => (kind === undefined || entry.kind === kind) && matchesText(entry, text)),
    duplicates: async (limit) => findDuplicates(await entries(), { limit }),
    async supersede(actor, id, by) {
      await requireOwn(actor, id);
      // An entry can replace neither itself nor anything while it is superseded. The lookup also
      // turns an unknown replacement into a not-found error before anything is noted.
      if (by === id || (await requireEntry(by)).superseded_by)
        throw new ApiError("invalid_input", "要换成另一条还在用的");
      index.note({ workspace_id, entry_id: id, superseded_by: by });
      log("catalog.superseded", id, actor, { by });
      return requireEntry(id);
    },
    async restore(actor, id) {
      await requireOwn(actor, id);
      index.restore(workspace_id, id);
      log("catalog.restored", id, actor, {});
      return requireEntry(id);
    },
    async existingTools(person_id, title) {
      const usable = (await entries()).filter(({ layer, owner }) => layer === "company" || owner === person_id);
      // One search runs for each kind present, because a query names a single kind. Hits of 0.6
      // among schedules and 0.9 among workflows are then merged with 0.9 first.
      const kinds = [...new Set(usable.map(({ kind }) => kind))];
      return kinds
        .flatMap((kind) => findSimilar({ workspace_id, kind, title, threshold: TOOL_THRESHOLD }, usable))
        .sort((a, b) => b.similarity - a.similarity)
        .map(({ entry }) => ({ id: entry.id, title: entry.title }));
    },
    async doubledWork(person_id) {
      // Explained entries leave before pairs are formed, so one with a reason appears in no pair
      // at all, whichever entry it resembles.
      const unexplained = (await entries()).filter(({ reason_for_duplicate }) => reason_for_duplicate === undefined);
      const named = ({ id, title, owner }: CatalogEntry) => ({ id, title, owner });
      return findDuplicates(unexplained)
        .filter(({ a, b }) => a.owner === person_id || b.owner === person_id)
        .slice(0, PAIRS_IN_REVIEW)
        .map(({ a, b, similarity }) => ({ a: named(a), b: named(b), similarity }));
    },
    applyPromotion(card_id) {
      const card = brand.cards.get(card_id);
      // May run twice for one card, once from the wrapped bus and once from the listener. The
      // second run notes the same layer again.
      const entry_id = card && isApprovedApproval(card) ? promotedEntryOf(card) : undefined;
      if (entry_id !== undefined) index.note({ workspace_id, entry_id, layer: "company" });
    },
  };
}
