/*
 * Keeps a task's past deliveries within a limit of age and of number, and hands them out in pages.
 * `appendDelivery` adds at the end, so the stored order is that of appending, and
 * `deliveryHistoryPage` reads backwards from there. Both build new objects and leave the given
 * history unchanged.
 */
import { DAY_MS } from "@quorvane-ai/kiv-schedule-time";
import type { DeliveryHistory, DeliveryReceipt, ScheduleTask } from "./task.ts";

/** How long deliveries are remembered, and how many. */
export interface DeliveryRetention {
  readonly days: number;
  readonly records: number;
}

export interface HistoryRequest {
  readonly id: string;
  readonly limit: number;
  /** The message id of the oldest entry of the page before. */
  readonly before?: string;
}

/** Its records are newest first. */
export interface HistoryPage extends DeliveryHistory {
  readonly id: string;
  readonly retention: DeliveryRetention;
  readonly nextBefore?: string;
}

export function appendDelivery(
  { record, deliveryHistory: history }: Pick<ScheduleTask, "record" | "deliveryHistory">,
  receipt: DeliveryReceipt,
  bounds: DeliveryRetention,
): { lastDelivery: DeliveryReceipt; deliveryHistory: DeliveryHistory } {
  const entries = [...history.records, { ...receipt, prompt: record.prompt }];
  // Age is counted back from the new delivery and not from the clock.
  const oldest = Date.parse(receipt.deliveredAt) - bounds.days * DAY_MS;
  const recent = entries.filter(({ deliveredAt }) => Date.parse(deliveredAt) >= oldest);
  // Without `Math.max`, 2 entries under a limit of 3 would give `slice(-1)` and lose one.
  const records = recent.slice(Math.max(0, recent.length - bounds.records));
  const hasDropped = records.length < entries.length;
  return {
    lastDelivery: receipt,
    deliveryHistory: {
      records,
      earlierRecordsUnavailable: history.earlierRecordsUnavailable || hasDropped,
      earlierRecordsPruned: history.earlierRecordsPruned || hasDropped,
    },
  };
}

export function deliveryHistoryPage(
  { deliveryHistory }: Pick<ScheduleTask, "deliveryHistory">,
  { id, limit, before }: HistoryRequest,
  retention: DeliveryRetention,
): HistoryPage | { readonly id: string; readonly code: "delivery_cursor_not_found" } {
  const { records: entries, earlierRecordsUnavailable, earlierRecordsPruned } = deliveryHistory;
  // The cursor's own entry is left out, as `end` is exclusive. One that has since been dropped
  // isn't found and gives the error code.
  const end = before === undefined ? entries.length : entries.findIndex(({ messageId }) => messageId === before);
  if (end < 0) return { id, code: "delivery_cursor_not_found" };
  const start = Math.max(0, end - limit);
  // With m1 to m5 and a limit of 2, the pages are m5 m4, then m3 m2, then m1 without a
  // `nextBefore`.
  const records = entries.slice(start, end).reverse();
  const nextBefore = start > 0 ? records.at(-1)?.messageId : undefined;
  return {
    id,
    records,
    earlierRecordsUnavailable,
    earlierRecordsPruned,
    retention: { ...retention },
    ...(nextBefore !== undefined && { nextBefore }),
  };
}
