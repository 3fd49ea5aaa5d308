/*
 * Keeps the approval card that offers a position its pending official updates in step with what is
 * pending. The brand record holds the card's id per position, and the card's payload holds the
 * items and versions it asks about. `syncDigestCard` compares that payload with the pending items
 * and replaces the card when they differ. `setAside` notes the week and the manifest serial of a
 * skip, which later hold back a new card.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { isoWeekOf } from "@plenvaro/contracts/content";
import { recordsOf, recordOf } from "@plenvaro/contracts/lenient";
import type { ContentItem } from "@plenvaro/skills/content";
import type { Brand } from "../../assembly/brand.ts";
import type { Position } from "../../organizations/chart/position.ts";
import { CONTENT_DIGEST_CARD_KIND } from "../card-kinds.ts";
import { dropCard, isActiveCard, raiseCard } from "../cards.ts";
import { changeRecord, readRecord } from "./brand-record.ts";
import type { OfficialContext } from "./context.ts";
import { enabledPositions, pendingFor } from "./pending.ts";
import { digestEntryOf, reviewBy } from "./review.ts";
import { recipientsOf } from "./rights.ts";

export const SKIP_OPTION = "skip";

/**
 * The record may still name cards that have been settled; they are filtered out here, so callers
 * needn't clean up the ids.
 */
export function activeCards(brand: Brand, position: Position): ApprovalItem[] {
  return (readRecord(brand).cards[position.id] ?? [])
    .map(({ card_id }) => brand.cards.get(card_id))
    .filter(isActiveCard);
}

export async function dropCards(brand: Brand, position: Position, reason: string): Promise<void> {
  for (const card of activeCards(brand, position)) await dropCard(brand, card, reason);
}

/** Those of the items that the card lists, in these very versions. */
export function listedOn(card: ApprovalItem, items: readonly ContentItem[]): ContentItem[] {
  const entries = recordsOf(recordOf(card.payload).items);
  // Both id and version must match: a card that lists version 1 of an item says nothing about its
  // version 2.
  return items.filter(({ id, version }) => entries.some((entry) => entry.item_id === id && entry.version === version));
}

/** No card asks again this week, unless a later manifest brings something urgent. */
export function setAside({ store }: OfficialContext, brand: Brand, position: Position): void {
  changeRecord(brand, ({ skipped_week, skipped_serial }) => {
    skipped_week[position.id] = isoWeekOf(brand.clock.now());
    skipped_serial[position.id] = store.readGlobal().max_serial ?? 0;
  });
}

/** An item may be meant for several positions: applied for one, it leaves the cards of the others with nothing to ask. */
export async function dropSpentCards(official: OfficialContext, brand: Brand): Promise<void> {
  // Positions without an active card are left out first, so pending items are worked out only
  // where there is a card to drop.
  for (const position of enabledPositions(brand).filter((held) => activeCards(brand, held).length > 0)) {
    if (pendingFor(official, brand, position).length === 0) await dropCards(brand, position, "这些更新已经处理了");
  }
}

/** Has one card list what is pending. Gives the items that a card now asks about for the first time. */
export async function syncDigestCard(
  official: OfficialContext,
  brand: Brand,
  position: Position,
): Promise<ContentItem[]> {
  const pending = pendingFor(official, brand, position);
  const [active] = activeCards(brand, position);
  const listed = active ? listedOn(active, pending) : [];
  // Both counts are needed. With a@2 and b@1 pending, a card listing a@1 and b@1 matches only one
  // of two. A card listing a@2, b@1 and c@1 matches both, but its third entry makes it outdated.
  const isCurrent =
    listed.length === pending.length && recordsOf(recordOf(active?.payload).items).length === listed.length;
  // With nothing pending, an open card is left for `dropSpentCards`. A skip holds back only a new
  // card: one that is already open is brought up to date even in a skipped week.
  if (pending.length === 0 || isCurrent || (!active && isHeldBack(official, brand, position, pending))) return [];

  // The old card goes before the new one is raised, so the position doesn't have two open cards
  // asking about the same items.
  await dropCards(brand, position, "有了更新的内容");
  const review = await reviewBy(official, brand);
  const items = pending.map((item) => ({ ...digestEntryOf(review, item) }));
  const clashes = items.filter(({ mine }) => mine === "clash").length;
  const note = clashes > 0 ? `\n其中 ${clashes} 项和你们改过的地方对不上；直接批准，改过的都留着。` : "";
  const { id: card_id } = await raiseCard(brand, {
    key: position.id,
    kind: CONTENT_DIGEST_CARD_KIND,
    title: `「${position.name.zh}」有 ${items.length} 项官方更新`,
    summary: items.map(({ title }) => title).join("、") + note,
    payload: { form: "content_digest", source: "official", position_id: position.id, items },
    options: [
      { id: "apply", label: "全部应用" },
      { id: SKIP_OPTION, label: "这次跳过" },
    ],
    recipients: recipientsOf(brand, position.id),
  });
  // Replaces the list instead of adding to it, so the ids of dropped cards don't pile up.
  changeRecord(brand, ({ cards }) => (cards[position.id] = [{ card_id }]));
  // If the old card listed a@2 and the new one lists a@2 and b@1, only b@1 is returned. An item in
  // a newer version counts as new.
  return pending.filter((item) => !listed.includes(item));
}

/**
 * Holds within the week of the skip. If it was skipped at serial 7, serial 8 lifts it early
 * provided that something pending is urgent; otherwise the card waits for the next ISO week. A
 * position that was never skipped has no week on record and is not held back.
 */
function isHeldBack(
  { store }: OfficialContext,
  brand: Brand,
  { id }: Position,
  pending: readonly ContentItem[],
): boolean {
  const { skipped_week, skipped_serial } = readRecord(brand);
  const isLater = (store.readGlobal().max_serial ?? 0) > (skipped_serial[id] ?? 0);
  return skipped_week[id] === isoWeekOf(brand.clock.now()) && !(isLater && pending.some(({ urgent }) => urgent));
}
