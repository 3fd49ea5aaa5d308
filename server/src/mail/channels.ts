import type { Outbox, OutboxResolution, Resolved } from "@plenvaro/channels/delivery";
import type { OutgoingMail } from "@plenvaro/channels/email";
import type { SendAsStatus } from "@plenvaro/channels/gmail";
import type { ApprovalItem, ExecutionResult } from "@plenvaro/contracts";
import { ChannelList } from "./channel-list.ts";
import type { Channel } from "./channel.ts";
import { pollChannels, seedSupportIntake, type PollReport } from "./inbound/channel-poll.ts";
import type { MailContext } from "./mail-context.ts";
import type { SenderHold } from "./mailboxes/mailbox-file.ts";
import { deliverCard } from "./outbound/deliver-card.ts";
import { resolveOutbox } from "./outbound/resolution.ts";
import { sendThrough, type SendResult } from "./outbound/send-mail.ts";
import { SenderHolds } from "./outbound/sender-holds.ts";

/** A mail context with what sending needs. */
export interface Road extends MailContext {
  list: ChannelList;
  holds: SenderHolds;
}

/** The mail port of one brand. */
export interface Channels {
  outbox: Outbox;
  /** One for each mailbox, as the mailboxes are now. */
  refresh(): readonly Channel[];
  /** By connection id or address. */
  channelOf(mailbox: string): Channel | undefined;
  addresses(): string[];
  senderNameOf(connection_id: string): string | undefined;
  poll(): Promise<PollReport>;
  /**
   * Sends at most once for the mail's key, from the mailbox with that id or address, or else from the first. It checks
   * the halt and a hold on the sender. That a person has approved or written the mail is the caller's to know.
   */
  sendMail(mail: OutgoingMail & { from?: string | undefined }): Promise<SendResult>;
  /** Nothing while the brand has no mailbox. */
  deliver(card: ApprovalItem): Promise<ExecutionResult | undefined>;
  resolveOutbox(input: {
    outbox_id: string;
    resolution: OutboxResolution;
    by: string;
    note?: string | undefined;
  }): Promise<Resolved>;
  senderHoldOf(connection_id: string): SenderHold | undefined;
  releaseSenderHold(connection_id: string, by: string): boolean;
  /** Nothing for a mailbox without an alias, or whose provider can't be asked about one. */
  verifySendAs(connection_id: string, options?: { force?: boolean }): Promise<SendAsStatus | undefined>;
  seedSupportIntake(marker: string, keys: () => readonly string[]): { already: boolean; seeded: number };
}

export function openRoad(context: MailContext): Road {
  return { ...context, list: new ChannelList(context), holds: new SenderHolds(context) };
}

export function createChannels(road: Road): Channels {
  const { list, holds, mailboxes } = road;
  mailboxes.onMailChange(() => list.refresh());
  return {
    outbox: road.outbox,
    refresh: () => list.refresh(),
    channelOf: (mailbox) => list.find(mailbox),
    addresses: () => list.refresh().map(({ account }) => account.address),
    senderNameOf: (connection_id) => mailboxes.settingsOf(connection_id).sender_name,
    poll: () => pollChannels(road),
    sendMail: ({ from, ...mail }) => sendThrough(road, from === undefined ? list.refresh()[0] : list.find(from), mail),
    deliver: (card) => deliverCard(road, card),
    resolveOutbox: (input) => resolveOutbox(road, input),
    senderHoldOf: (connection_id) => holds.of(connection_id),
    releaseSenderHold: (connection_id, by) => holds.release(connection_id, by),
    seedSupportIntake: (marker, keys) => seedSupportIntake(road, marker, keys),
    async verifySendAs(connection_id, options = {}) {
      const channel = list.find(connection_id);
      const alias = channel?.account.send_as;
      return alias === undefined ? undefined : channel?.mailer.verifySendAs?.(alias, options);
    },
  };
}
