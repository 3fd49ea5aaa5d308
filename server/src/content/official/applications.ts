import type { PartChoice, ReviewPart } from "@plenvaro/api/routes/content/port";
import type { ContentItem } from "@plenvaro/skills/content";
import { knowledge } from "../../knowledge/feature.ts";
import { AUTO, logApplied, logUpdate } from "../events.ts";
import { applyInStore, versionKey } from "../packs.ts";
import { applicationOf, changeRecord, choiceKey, readRecord } from "./brand-record.ts";
import { choose, undoChoices } from "./choices.ts";
import { ensureFile } from "./cloud.ts";
import { alignFactCards } from "./fact-cards.ts";
import { payloadOf, requirePayload } from "./payloads.ts";
import type { KnownItem } from "./pending.ts";
import { type Review, reviewParts, skillStepOf } from "./review.ts";
import { sealParts } from "./sealing.ts";

/** By "<item id>#<part key>". */
export type Choices = ReadonlyMap<string, PartChoice>;

/** Downloads and checks every item before it applies the first. */
export async function applyItems(
  review: Review,
  items: readonly ContentItem[],
  choices: Choices = new Map(),
): Promise<void> {
  const { official, brand } = review;
  for (const item of items) {
    for (const file of item.files) await ensureFile(official.store, brand, file, brand.disposal);
    if (item.kind === "skill") official.bases.requireMarkdown("official", item.name, item);
    else requirePayload(official.store, item);
  }
  for (const item of items) await applyItem(review, item, choices);
  await official.conflicts.sync(brand);
}

/**
 * The batch is written first and the choices come last. A crash before the store's record leaves the item pending; one
 * after it leaves edits in place that were to go, until the choices are sent again.
 */
async function applyItem(review: Review, item: ContentItem, choices: Choices): Promise<void> {
  const { official, brand, person_id: by } = review;
  const { store, effects, conflicts, atRestKey } = official;
  const { id: item_id, version } = item;
  const at = brand.clock.now();
  const parts = reviewParts(review, item);
  const clashes = item.kind === "skill" ? skillStepOf(review, item).clashes : [];
  const unsettled = clashes.filter(
    ({ tier, owner, section_id }) =>
      tier === "personal" && !(owner === by && choices.has(`${item_id}#section.${section_id}`)),
  );

  changeRecord(brand, (record) => {
    const common = sealParts(atRestKey, reviewParts({ ...review, person_id: AUTO }, item));
    const undo = { persona: [], item_edits: [], skill_edits: [] };
    record.batches.push({
      at,
      by,
      items: [{ item_id, version, parts: common, own_parts: sealParts(atRestKey, parts), undo }],
    });
    record.audiences[item_id] = item.positions ?? [];
  });
  if (item.kind === "knowledge") await alignKnowledge(review, item_id, item);
  const open_conflicts = conflicts.openAfter(brand.id, item, unsettled);
  const former = applyInStore(store, { workspace_id: brand.id, item, by, at, open_conflicts }, () =>
    effects.carryOut(brand.id, item_id),
  );
  logApplied(brand, { item_id, version, from: former?.version ?? null, source: "official" }, by);
  carryOutChoices(review, item, parts, choices);
}

/** For an item whose version is in use. A choice is noted only once it has been carried out. */
export function carryOutChoices(review: Review, item: KnownItem, parts: readonly ReviewPart[], choices: Choices): void {
  for (const { key } of parts) {
    const chosen = choices.get(`${item.id}#${key}`);
    if (!chosen) continue;
    choose(review, item, key, chosen);
    changeRecord(review.brand, (record) => (record.choices[choiceKey(item, key)] = chosen.choice));
  }
}

/**
 * Steps back one version, and gives people back what that application's choices changed. The store steps back last:
 * all before it can be done again after a crash, while a second step would drop another version.
 */
export async function rollbackItem(review: Review, item: KnownItem): Promise<void> {
  const { official, brand, person_id } = review;
  const { store, effects, conflicts } = official;
  const previous = store.readItem(brand.id, item.id)?.previous;
  // Before anything moves: without its files the version that comes back would be none.
  for (const file of previous?.files ?? []) await ensureFile(store, brand, file, brand.disposal);

  if (item.kind === "knowledge") await alignKnowledge(review, item.id, previous);
  const undo = applicationOf(readRecord(brand), item.id, item.version)?.undo;
  if (undo) undoChoices(review, item, undo);
  changeRecord(brand, ({ rolled_back }) => rolled_back.push(versionKey(item)));
  store.rollback(brand.id, item.id);
  effects.carryOut(brand.id, item.id);

  const versions = { from: item.version, to: previous?.version ?? null };
  logUpdate(brand, "rolled_back", { item_id: item.id, ...versions, source: "official" }, person_id);
  await conflicts.sync(brand);
}

/** Without a version, the item's cards are retired. */
async function alignKnowledge(review: Review, item_id: string, version?: Pick<ContentItem, "files">): Promise<void> {
  const { official, brand, person_id: by } = review;
  const payload = version && payloadOf(official.store, { id: item_id, files: version.files });
  const entries = payload?.kind === "knowledge" ? payload.entries : [];
  const ids = alignFactCards(await brand.use(knowledge), brand, { item_id, entries, by });
  changeRecord(brand, ({ knowledge_ids }) =>
    version ? (knowledge_ids[item_id] = ids) : Reflect.deleteProperty(knowledge_ids, item_id),
  );
}
