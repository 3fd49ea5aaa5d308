import type { BellPort } from "@plenvaro/api/routes/notifications";
import type { Actor } from "@plenvaro/contracts";
import { priorityBandOf } from "@plenvaro/deck/cards";
import type { Brand } from "../assembly/brand.ts";
import { syncAlerts, type AlertCard } from "./alerts.ts";
import { NotificationStore, NOTIFICATIONS_FILE } from "./notification-store.ts";

/** Alerts are compared with their cards at each look, so no change of a card has to be followed. */
export function createBell(brand: Brand): BellPort {
  const store = new NotificationStore(brand.openStore(NOTIFICATIONS_FILE), brand.clock);
  return {
    list(actor, query) {
      syncAlerts(store, actor, liveAlertsOf(brand, actor));
      return store.page(actor.person_id, query);
    },
    markRead({ person_id }, keys = store.unreadKeys(person_id)) {
      store.markRead(person_id, keys);
      return { unread: store.countUnread(person_id) };
    },
  };
}

function liveAlertsOf({ cards, clock }: Brand, { person_id }: Actor): AlertCard[] {
  const items = cards.getMany(cards.idsOf({ person_id, order: "queue", kind: "system_alert" }));
  // An alert changes nothing, so only its priority and its deadline raise its band.
  return items.map((item) => ({ ...item, priority_band: priorityBandOf(item, "low", clock.now()) }));
}
