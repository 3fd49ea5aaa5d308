import type { Actor } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { PriorityBand } from "@plenvaro/deck/cards";
import type { NotificationStore } from "./notification-store.ts";
import type { Notification } from "./notification.ts";

/** What the bell needs of a card. */
export interface AlertCard {
  id: string;
  kind: string;
  title: string;
  priority_band: PriorityBand;
  payload: unknown;
}

const ALERT_KEY_PREFIX = "alert:";

/** By the payload's `kind`, for alerts whose band says little about how soon somebody has to look. */
const URGENT_BY_KIND = new Map<string, (payload: Record<string, unknown>) => boolean>([
  ["markets_store_sync", () => false],
]);

/** A path of the workstation itself. "//host" and "/\host" would lead to another site. */
const OWN_PATH = /^\/(?![/\\])\S*$/;

export function alertUrgent({ payload, priority_band }: AlertCard): boolean {
  const members = membersOf(payload);
  if (members.urgent === true) return true;
  const rule = URGENT_BY_KIND.get(textOf(members.kind) ?? "");
  return rule ? rule(members) : priority_band === "P0" || priority_band === "P1";
}

/** The key is the card's own: an alert that comes back on a new card is news again. */
export function alertNotificationOf(card: AlertCard, { workspace_id, person_id }: Actor): Notification | undefined {
  const text = card.title.trim();
  if (card.kind !== "system_alert" || text === "") return undefined;
  const href = textOf(membersOf(card.payload).open_path) ?? "";
  return {
    workspace_id,
    person_id,
    category: "alert",
    text,
    ...(OWN_PATH.test(href) && { href }),
    key: ALERT_KEY_PREFIX + card.id,
    ...(alertUrgent(card) && { urgent: true }),
  };
}

/** Keeps a person's alerts in step with their live cards. One that has ended is marked read, and stays in the list. */
export function syncAlerts(store: NotificationStore, actor: Actor, live: readonly AlertCard[]): void {
  const seen = new Set<string>();
  for (const card of live) {
    const alert = alertNotificationOf(card, actor);
    if (!alert || seen.has(alert.key)) continue;
    seen.add(alert.key);
    const known = store.find(actor.person_id, alert.key);
    if (!known) store.send(alert);
    else if (known.text !== alert.text || known.href !== alert.href || known.urgent !== alert.urgent) {
      store.reword(alert);
    }
  }
  const ended = store.unreadKeys(actor.person_id, ALERT_KEY_PREFIX).filter((key) => !seen.has(key));
  store.markRead(actor.person_id, ended);
}
