/*
 * Moves the items of a fan-out plan between their shapes. `draftsOf` turns a model's loose JSON
 * into typed drafts, `itemView` makes what the person sees from a stored item, and `itemOf` turns
 * such a view back into an item when it is sent. `taskSummaryOf` then words an item as text for
 * the position that gets it.
 */
import type { FanoutItemView } from "@plenvaro/api";
import type { JsonObject } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { FanoutDraft, FanoutItem, FanoutPosition } from "@plenvaro/roles";

const OPTIONAL = ["position", "duty", "why", "due", "quote"] as const;

/** The items that a model handed to `plan_fanout`. */
export function draftsOf({ items }: JsonObject): FanoutDraft[] {
  return (Array.isArray(items) ? items : []).map(membersOf).flatMap((entry) => {
    // An entry without text, or with nothing but white space, is dropped and does not fail the
    // plan.
    const text = textOf(entry.text)?.trim();
    if (!text) return [];
    // A kind that is missing or unknown becomes a task.
    const draft: FanoutDraft = { kind: entry.kind === "note" || entry.kind === "memory" ? entry.kind : "task", text };
    for (const member of OPTIONAL) {
      const value = textOf(entry[member])?.trim();
      if (value) draft[member] = value;
    }
    return draft;
  });
}

/** It names a position only while the person holds it. */
export function itemView(item: FanoutItem, positions: readonly FanoutPosition[]): FanoutItemView {
  // These three are taken out so that the spread of `shown` cannot carry them into the view
  // unchecked.
  const { position_id, role_id, unsure, ...shown } = item;
  const position = positions.find(({ id }) => id === position_id);
  const duty_name = position?.duties.find((duty) => duty.role_id === role_id)?.role_name;
  return {
    ...shown,
    ...(position && { position_id, position_name: position.name, role_id, duty_name }),
    ...(unsure && { unsure: { reason: unsure.reason } }),
  };
}

export function itemOf({
  id,
  kind,
  text,
  why,
  due,
  quote,
  position_id,
  role_id,
  brand,
  unsure,
}: FanoutItemView): FanoutItem {
  // A view's `unsure` holds only the reason, so the candidates come back as an empty list.
  return {
    id,
    kind,
    text,
    why,
    due,
    quote,
    position_id,
    role_id,
    brand,
    unsure: unsure && { ...unsure, candidates: [] },
  };
}

/** What a position is told about where its task came from. `positions` counts those that the batch went to. */
export function taskSummaryOf(
  { text, why, due, quote = text }: FanoutItem,
  { title, positions }: { title: string; positions: number },
): string {
  // The filter drops a missing `why` or `due`, yet blank lines of the quote survive since each
  // already starts with "> ": "a\n\nb" gives three quoted lines.
  const lines = [
    why,
    due && `截止：${due}`,
    `来自「${title}」${positions > 1 ? `（同一批拆给了 ${positions} 个岗位）` : ""}：`,
    ...quote.split("\n").map((line) => `> ${line}`),
  ];
  return lines.filter(Boolean).join("\n");
}
