/*
 * Words the notice that credits are running low, under one fixed key, so a newer one replaces the
 * older.
 */
import type { Notification } from "./notification.ts";

const CREDITS_LOW_KEY = "credits-low";

/** `available` is what the cloud says is left. */
export function creditsLowNotification(workspace_id: string, person_id: string, available?: number): Notification {
  // 12.7 is shown as 12 and -3 as 0, while an unknown amount drops the clause.
  const left = available === undefined ? "" : `，还剩 ${Math.max(0, Math.floor(available))}`;
  return {
    workspace_id,
    person_id,
    category: "credits",
    text: `Plenvaro积分快用完了${left}`,
    href: "/settings/account#credits",
    key: CREDITS_LOW_KEY,
  };
}
