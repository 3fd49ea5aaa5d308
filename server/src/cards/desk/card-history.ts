import type { CardHistory } from "@plenvaro/api";
import type { ApprovalItem, JsonObject } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import type { BrandCards } from "../brand-cards.ts";
import type { CardClass } from "../card-part.ts";
import type { ChangeKinds } from "../change-executor.ts";
import { restageHoldReason } from "../outward/draft-coverage.ts";
import { LIVE_CARD_STATES } from "../run-support.ts";

/** For one page of past cards, by card id. No card is left out: a client shows the folded ones under their first. */
export function historiesOf(
  page: readonly ApprovalItem[],
  classes: readonly CardClass[],
  kinds: ChangeKinds,
): Map<string, CardHistory> {
  const histories = new Map<string, CardHistory>();
  const firstByKey = new Map<string, string>();
  for (const card of page) {
    const target_key = targetKeyOf(
      card,
      classes.find((known) => known.match(card)),
    );
    const replaces = predecessorsOf(card);
    const keys = [...[card.id, ...replaces].map((id) => `card ${id}`), ...(target_key ? [`target ${target_key}`] : [])];
    const folded_under = keys.map((key) => firstByKey.get(key)).find((id) => id !== undefined);
    for (const key of keys) firstByKey.getOrInsert(key, folded_under ?? card.id);
    histories.set(card.id, { target_key, replaces, folded_under, restage_hold: restageHoldReason(card, kinds) });
  }
  return histories;
}

/** The record that a card's payload points back to. */
export function sourceOf({ payload }: Pick<ApprovalItem, "payload">): JsonObject | undefined {
  const members = membersOf(payload);
  return [members, members.after, ...Object.values(members)].map((layer) => membersOf(layer).source).find(isJsonObject);
}

export function targetKeyOf(item: ApprovalItem, cardClass?: CardClass): string | undefined {
  const { type, id, item_id, binding_id, row_id } = sourceOf(item) ?? {};
  if (type === "table_row" && typeof binding_id === "string" && typeof row_id === "string") {
    return `table_row:${binding_id}:${row_id}`;
  }
  const candidates = [
    [cardClass?.id, cardClass?.keyOf?.(item)],
    [textOf(type), textOf(id) || textOf(item_id)],
    ["thread", textOf(membersOf(item.payload).thread_id)],
    [item.subject.object.type, item.subject.object.id],
  ];
  return candidates.find(([kind, key]) => kind !== undefined && key)?.join(":");
}

/** The cards that this one was staged again from, or superseded. */
export function predecessorsOf({ links, payload }: Pick<ApprovalItem, "links" | "payload">): string[] {
  const layers = [membersOf(payload), membersOf(membersOf(payload).after)];
  const named = [links.supersedes, ...layers.flatMap(({ restaged_from, supersedes }) => [restaged_from, supersedes])];
  return [...new Set(named.flatMap((id) => textOf(id) || []))];
}

/** The `dedupe_key` that a card shares with all that are staged again from it. */
export function lineKeyOf({ dedupe_key, id }: ApprovalItem): string {
  return dedupe_key ?? `restage:${id}`;
}

/** Reopened, such a card would offer a draft that another card has sent, or is about to. */
export function hasLiveSuccessor(cards: Pick<BrandCards, "list">, card: ApprovalItem): boolean {
  return cards
    .list({ kind: card.kind, dedupe_key: lineKeyOf(card), state: [...LIVE_CARD_STATES] })
    .some((other) => other.id !== card.id && other.created_at >= card.created_at && predecessorsOf(other).length > 0);
}
