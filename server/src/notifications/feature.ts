import type { Route } from "@plenvaro/api";
import type { BellPort } from "@plenvaro/api/routes/notifications";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { Server } from "../assembly/server.ts";
import { cards } from "../cards/feature.ts";
import { NotificationStore, NOTIFICATIONS_FILE, NOTIFICATIONS_MIGRATIONS } from "./notification-store.ts";
import type { Notification } from "./notification.ts";

/** What `server.shared(notifications)` gives. */
export interface Notifier {
  /** Stored when it returns. */
  notify(notification: Notification): void;
}

/** A look opens every open card, so it isn't taken at each pass of the housekeeping. */
const REMIND_EVERY_MS = 10 * 60_000;

/** The bell: what the system tells a person that needs no decision of theirs. */
export const notifications: Feature<BellPort, Notifier> = defineFeature<BellPort, Notifier>({
  name: "notifications",
  files: { [NOTIFICATIONS_FILE]: { of: "brand", migrations: NOTIFICATIONS_MIGRATIONS } },
  start(server): Notifier {
    server.shared(cards).remindBy(reminderOf(server));
    return {
      notify(notification) {
        const brand = server.brands.forWorkspace(notification.workspace_id);
        new NotificationStore(brand.openStore(NOTIFICATIONS_FILE), brand.clock).send(notification);
      },
    };
  },
  install: async (brand) => (await import("./bell.ts")).createBell(brand),
  paths: ["/v1/notifications"],
  routes: async (bellOf): Promise<Route[]> =>
    (await import("@plenvaro/api/routes/notifications")).notificationRoutes(bellOf),
});

function reminderOf(server: Server): (now: string) => Promise<number> {
  let lastMs = Date.parse(server.clock.now());
  return async (now) => {
    if (Math.abs(Date.parse(now) - lastMs) < REMIND_EVERY_MS) return 0;
    lastMs = Date.parse(now);
    return (await import("./reminders.ts")).remindOfExpiringCards(server, now);
  };
}
