import type { CatalogPort, MailRow, TeamInboxPort } from "@plenvaro/api";
import type { Brand } from "../assembly/brand.ts";
import type { ChatPort } from "./queue/live-chats.ts";

/** What later features add to the desk, in their `start`: `server.shared(workstation).chat = …`. */
export interface WorkstationSlots {
  /** Without it a card about a site chat shows the chat as it was when the card was made. */
  chat?: (brand: Brand) => Promise<ChatPort>;
  /** Without it the inbox lists only cards. */
  mail?: (brand: Brand) => Promise<MailRow[]>;
  /** Without it everybody's inbox is their own. */
  teamInbox?: (brand: Brand) => TeamInboxPort;
  /** Without it a proposed rule is listed nowhere but on its card. */
  catalog?: (brand: Brand) => Promise<CatalogPort>;
}
