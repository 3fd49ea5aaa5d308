/** Cards that people glance at. They wait until somebody did. */
const RECORD_KINDS = ["daily_report", "system_alert", "seo_report", "weekly_review"];

/** Days after which a card of these kinds has no use any more, whatever is set for cards in general. */
export const CARD_EXPIRY_BUILTIN: Readonly<Record<string, number>> = { computer_use: 1, daily_plan: 1 };

/** Whether a card can expire at all. */
export function hasRealDeadline(kind: string, payload: unknown): boolean {
  if (kind !== "staged_change") return !RECORD_KINDS.includes(kind);
  return (payload as { kind?: unknown } | null | undefined)?.kind !== "launch_check";
}
