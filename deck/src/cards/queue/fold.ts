import { recordOf } from "@plenvaro/contracts/lenient";
import type { CardVersion, DeckCard } from "../deck-card.ts";
import { firstText, refOf } from "../fields.ts";
import { amountOf } from "../money.ts";
import { sortCards } from "./order.ts";

type MergeDimension = "form" | "change_kind" | "target";

/** Cards of one kind fold when they agree in all of the dimensions. */
export type MergeRule = { merges: true; dimensions: readonly MergeDimension[] } | { merges: false; reason: string };

const never = (reason: string): MergeRule => ({ merges: false, reason });

/** One decision settles a whole fold, so only what needs no look of its own folds: notices, and changes without money. */
export function mergeRuleOf(card: DeckCard): MergeRule {
  if (card.priority_band === "P0") return never("P0：有人正在等，倒计时一个都不能藏");
  if (card.layout === "outbound") return never("对外发出的信：一封一张");
  if (touchesMoney(card)) return never("动钱的卡：一笔一张");
  if (card.options || card.layout === "variants") return never("要挑一个的卡：一张一张挑");
  if (card.kind === "staged_change") return { merges: true, dimensions: ["change_kind", "target"] };
  if (card.layout === "notice") return { merges: true, dimensions: ["form", "target"] };
  return never("要人拿主意的卡：一件一张");
}

function touchesMoney({ layout, detail: { payload } }: DeckCard): boolean {
  return layout === "money" || amountOf(payload) !== undefined || recordOf(payload.after).price !== undefined;
}

/** A new list in queue order, in which the first card of each fold stands for the others. */
export function foldCards(cards: readonly DeckCard[]): DeckCard[] {
  return foldSortedCards(sortCards(cards));
}

/** The same for cards that stand in queue order already. */
export function foldSortedCards(cards: readonly DeckCard[]): DeckCard[] {
  const folded: DeckCard[] = [];
  const representatives = new Map<string, DeckCard & { merged: CardVersion[] }>();
  for (const card of cards) {
    const member = { id: card.id, version: card.version };
    const key = mergeKeyOf(card);
    const representative = key === undefined ? undefined : representatives.get(key);
    if (representative) {
      representative.merge_count = representative.merged.push(member);
      continue;
    }
    const copy = { ...card, merge_count: 1, merged: [member] };
    folded.push(copy);
    if (key !== undefined) representatives.set(key, copy);
  }
  return folded;
}

function mergeKeyOf(card: DeckCard): string | undefined {
  const rule = mergeRuleOf(card);
  return rule.merges ? JSON.stringify([card.kind, ...rule.dimensions.map((name) => dimOf(card, name))]) : undefined;
}

function dimOf({ id, change_kind, detail: { payload } }: DeckCard, dimension: MergeDimension): string {
  if (dimension === "form") return `form:${firstText(payload.form, payload.kind) ?? "-"}`;
  if (dimension === "change_kind") return `ck:${firstText(change_kind, payload.kind) ?? "-"}`;
  // A card without a target shares its key with no other.
  const target = refOf(payload.target) ?? { type: "card", id };
  return `t:${target.type}:${target.id}`;
}
