/*
 * Puts task entries in order and cuts a page out of them. `listPage` doesn't sort: it expects
 * entries that `compareEntries` has ordered, filters them by status and then slices.
 */
import { invalidRule } from "@quorvane-ai/kiv-schedule-records";
import type { ListPage, ListRequest, TaskEntry } from "./requests.ts";

/** Active tasks by what comes next, then the others by what happened last. */
export function compareEntries(a: TaskEntry, b: TaskEntry): number {
  const isActive = a.status === "active";
  if (isActive !== (b.status === "active")) return isActive ? -1 : 1;
  // The operands are swapped for inactive tasks, so those run from the latest to the earliest.
  const byTime = isActive ? compareText(a.scheduledAt, b.scheduledAt) : compareText(lastSeen(b), lastSeen(a));
  // The id breaks ties, which keeps the order the same from one page to the next.
  return byTime || compareText(a.id, b.id);
}

export function listPage(entries: readonly TaskEntry[], { active, limit = 100, offset = 0 }: ListRequest): ListPage {
  if (!Number.isSafeInteger(limit) || limit < 1 || limit > 500 || !Number.isSafeInteger(offset) || offset < 0) {
    throw invalidRule("limit must be 1-500 and offset must be a non-negative integer.");
  }
  const kept = entries.filter(({ status }) => active === undefined || active === (status === "active"));
  const items = kept.slice(offset, offset + limit);
  // `total` counts after the filter but before the cut: 7 kept entries with limit 5 and offset 5
  // give shown 2 and total 7.
  return { items, shown: items.length, total: kept.length, limit, offset };
}

function lastSeen({ lastDelivery, updatedAt, createdAt, scheduledAt }: TaskEntry): string {
  return lastDelivery?.deliveredAt ?? updatedAt ?? createdAt ?? scheduledAt;
}

function compareText(a: string, b: string): number {
  return Number(a > b) - Number(a < b);
}
