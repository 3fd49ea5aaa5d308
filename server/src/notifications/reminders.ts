/*
 * Goes through the open cards of each workspace and puts reminders of the expiring ones under the
 * bell. The ids of cards already told of are kept in `reminded_cards`, beside the notifications,
 * and decide which cards are fresh at the next pass.
 */
import { OPEN_APPROVAL_STATES, type ApprovalItem } from "@plenvaro/contracts";
import { isPluginDeskCard } from "@plenvaro/contracts/social";
import type { Brand } from "../assembly/brand.ts";
import type { Server } from "../assembly/server.ts";
import { cards } from "../cards/feature.ts";
import { expiringGroups, expiringText } from "../cards/index.ts";
import { NotificationStore, NOTIFICATIONS_FILE } from "./notification-store.ts";

/** One for each person: the newer reminder counts the cards of the older one too. */
const REMINDER_KEY = "cards-expiring";

/** Tells people of their cards that are about to expire, once for each card. Gives how many were told. */
export function remindOfExpiringCards(server: Server, now: string): number {
  let told = 0;
  for (const workspace_id of server.brands.ids()) {
    const open = server.shared(cards).of(workspace_id).list({ state: OPEN_APPROVAL_STATES });
    if (open.length > 0) told += remindIn(server.brands.forWorkspace(workspace_id), open, now);
  }
  return told;
}

function remindIn(brand: Brand, open: readonly ApprovalItem[], now: string): number {
  const file = brand.openStore(NOTIFICATIONS_FILE);
  const store = new NotificationStore(file, brand.clock);
  const rows = file.prepare<{ card_id: string }>("SELECT card_id FROM reminded_cards").all();
  const reminded = new Set(rows.map(({ card_id }) => card_id));
  const groups = expiringGroups(open, now, (id) => reminded.has(id), isPluginDeskCard);
  // The reminder and the ids it covers are written together. If only the first were kept, the same
  // cards would be told of again at the next pass.
  file.transaction(() => {
    const remember = file.prepare("INSERT OR IGNORE INTO reminded_cards (card_id) VALUES (?)");
    const forget = file.prepare("DELETE FROM reminded_cards WHERE card_id = ?");
    for (const group of groups) {
      const { workspace_id, person_id, first, fresh } = group;
      // A group without a first card gets no link.
      const href = first && `/inbox?card=${encodeURIComponent(first)}`;
      store.send({ workspace_id, person_id, category: "reminder", text: expiringText(group), href, key: REMINDER_KEY });
      for (const card_id of fresh) remember.run(card_id);
    }
    // Cards that are no longer open are dropped, which keeps the table from growing for good. With
    // a and b remembered and b and c open, only a goes.
    for (const card_id of reminded.difference(new Set(open.map(({ id }) => id)))) forget.run(card_id);
  });
  return groups.length;
}
