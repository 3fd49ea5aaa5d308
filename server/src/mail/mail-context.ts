/*
 * Opens a brand's mailboxes and its channel, message and raw stores, and bundles them into the one
 * context that the mail code shares. The outbox is built over the channel store and logs each
 * change of status as an event. Thread state and recent mailbox failures live in memory and start
 * empty with each context. Hooks of the inbox and of support are reached through the slots only
 * when asked for.
 */
import { createSqliteChannelStores, Outbox, SqliteRawStore, type ChannelStores } from "@plenvaro/channels/delivery";
import { MemoryThreadStore, type FolderFaultReport, type MailboxActionRecord } from "@plenvaro/channels/email";
import { SqliteMessageStore, type MessageStore } from "@plenvaro/channels/messages";
import { CHANNELS_FILE, MESSAGES_FILE, RAW_FILE } from "@plenvaro/channels/migrations";
import type { EventActor } from "@plenvaro/contracts";
import type { Brand } from "../assembly/brand.ts";
import { mailboxActionEvent, MailboxActionFailures, maskAddress } from "./mailboxes/mailbox-actions.ts";
import { createMailboxes, type Mailboxes } from "./mailboxes/mailboxes.ts";
import type { InboxHooks, MailSlots, SupportHooks } from "./slots.ts";

export const EMAIL_ACTOR: EventActor = { kind: "system", id: "channel:email" };
/**
 * Marks events that come from a change in the outbox, while EMAIL_ACTOR marks those about the
 * mailboxes themselves.
 */
export const OUTBOX_ACTOR: EventActor = { kind: "system", id: "channel:outbox" };

/** A brand's mailboxes and stores, as every step of mail finds them. */
export interface MailContext {
  brand: Brand;
  slots: MailSlots;
  /** Who reads the mailboxes: the sync, which keeps a copy of them, or the channels, which keep only what they hand to support. */
  inbox_intake: "message_sync" | "channel_poll";
  mailboxes: Mailboxes;
  messages: MessageStore;
  raw: SqliteRawStore;
  stores: ChannelStores;
  outbox: Outbox;
  threads: MemoryThreadStore;
  actionFailures: MailboxActionFailures;
  /**
   * Gives an empty object when no inbox is plugged in, so callers test for single hooks. `support`
   * gives undefined instead.
   */
  inbox(): Promise<InboxHooks>;
  support(): Promise<SupportHooks | undefined>;
  /** The brand's mailboxes, and what they send or have sent as. */
  ownAddresses(): string[];
  /**
   * Typed without `this`, like the next one, so both can be handed over as bare callbacks.
   */
  noteMailboxAction(this: void, record: MailboxActionRecord): void;
  noteFolderFault(this: void, report: FolderFaultReport): void;
}

/**
 * Opens new stores on every call, with their own in-memory state, so the parts of one brand's mail
 * should share a single result. The intake is "channel_poll" only when the environment says
 * exactly that. Any other value, or none, gives "message_sync".
 */
export function openMailContext(brand: Brand, slots: MailSlots): MailContext {
  const mailboxes = createMailboxes(brand, slots);
  const stores = createSqliteChannelStores(brand.openStore(CHANNELS_FILE));
  const actionFailures = new MailboxActionFailures();
  return {
    brand,
    slots,
    inbox_intake: brand.server.env.PLENVARO_INBOX_INTAKE === "channel_poll" ? "channel_poll" : "message_sync",
    mailboxes,
    messages: new SqliteMessageStore(brand.openStore(MESSAGES_FILE)),
    raw: new SqliteRawStore(brand.openStore(RAW_FILE)),
    stores,
    outbox: new Outbox({
      workspace_id: brand.id,
      store: stores.outbox,
      onTransition(previous, { id, status, attempts, approval_item_id }) {
        // A row can be written again with its status unchanged, for instance with only another
        // count of attempts. That is no change of state and logs nothing.
        if (previous === status) return;
        const payload = { outbox_id: id, state: status, attempts, ...(approval_item_id && { approval_item_id }) };
        try {
          brand.events.append({
            type: "outbound.state_changed",
            actor: OUTBOX_ACTOR,
            subject: { type: "outbox", id },
            payload,
          });
        } catch (error) {
          // The row is written. A throw from here would hide that from whoever is sending.
          brand.server.report(`logging the state of ${id}`, error);
        }
      },
    }),
    threads: new MemoryThreadStore(),
    actionFailures,
    // The slot is asked on each call, so nothing here holds on to hooks from an earlier one.
    inbox: async () => (await slots.inboxOf?.(brand)) ?? {},
    support: async () => slots.supportOf?.(brand),
    // Joins each account's address, its current send-as setting and the send-as addresses known
    // for its connection. The same address can appear more than once, as when the current one is
    // also among the known.
    ownAddresses: () =>
      mailboxes
        .mailAccounts()
        .flatMap(({ connection_id, address, send_as }) =>
          [address, send_as ?? [], mailboxes.knownMailSendAs(connection_id)].flat(),
        ),
    // The failure tracker and the event get the same time. The tracker comes first, so it has the
    // record even if appending the event throws.
    noteMailboxAction(record) {
      const at = brand.clock.now();
      actionFailures.note(record, at);
      brand.events.append(mailboxActionEvent(record, EMAIL_ACTOR.id, at));
    },
    // The address is masked before it enters the event log.
    noteFolderFault({ account }) {
      brand.events.append({
        type: "inbound.folder_fault",
        actor: EMAIL_ACTOR,
        payload: { account: maskAddress(account) },
      });
    },
  };
}
