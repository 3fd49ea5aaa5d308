/*
 * Limits a listing by number of items. Each push either stores its item or merely counts it, so
 * memory stays within the limit, and finish derives the totals from both.
 */
import { assertNonNegativeInteger } from "@quorvane-ai/kiv-util-timeout";
import { type Omission, omissionOf } from "./omission.ts";

export interface PushDecision {
  kept: boolean;
  truncated: boolean;
}

export interface RetainedItems<Item> {
  items: Item[];
  truncated: boolean;
  seen: number;
  kept: number;
  omitted: Omission;
}

/** Keeps the first items of a listing and counts the others. Push every item, or the count is wrong. */
export class ItemRetainer<Item> {
  private readonly maxItems: number;
  private readonly items: Item[] = [];
  private omitted = 0;

  constructor(strategy: { maxItems: number }) {
    assertNonNegativeInteger("maxItems", strategy.maxItems);
    this.maxItems = strategy.maxItems;
  }

  push(item: Item): PushDecision {
    const kept = this.items.length < this.maxItems;
    if (kept) this.items.push(item);
    else this.omitted += 1;
    return { kept, truncated: !kept };
  }

  /**
   * With a limit of 2 and four pushes, this gives kept 2, omitted 2 and seen 4. The array is the
   * retainer's own, not a copy, so finish after the last push.
   */
  finish(): RetainedItems<Item> {
    const { items, omitted } = this;
    return {
      items,
      truncated: omitted > 0,
      seen: items.length + omitted,
      kept: items.length,
      omitted: omissionOf(omitted),
    };
  }
}
