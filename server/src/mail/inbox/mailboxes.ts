/*
 * Connects the inbox with the brand's mail channels and their outbox. Changes to flags and
 * keywords pass through writableSource, which finds the source of a record's folder and holds back
 * where writing is not allowed. Sending goes through the channels under an idempotency key, and
 * the outbox row of that key can be looked up afterwards.
 */
import type { OutboxRow } from "@plenvaro/channels/delivery";
import {
  buildReplyHeaders,
  formatFromHeader,
  ImapMailSource,
  rawEmailOfRecord,
  type OutgoingAttachment,
} from "@plenvaro/channels/email";
import type { ComposeInput, DeskRoute, MessageAddress, MessageRecord } from "@plenvaro/channels/messages";
import type { Mail } from "../mail.ts";

/**
 * "local_only" means that the mailbox was not written to, so the change lives in the store alone.
 * "failed" means that the source tried and reported false.
 */
export type Writeback = "written" | "local_only" | "failed";

interface FlagChange {
  add: string[];
  remove: string[];
}

/** What the inbox does in the brand's mailboxes. One in shadow mode is never written to. */
export function createMailboxes(mail: Mail) {
  const { channels, messages, outbox, raw } = mail;

  // Gives undefined for an account without a channel and for one in shadow mode. Any new write to
  // a mailbox should get its source here, or it would bypass the shadow rule.
  function writableSource({ account, folder }: MessageRecord) {
    const channel = channels.channelOf(account);
    return channel && !channel.account.shadow_mode ? channel.sourceOf(folder) : undefined;
  }

  return {
    raw,
    accounts: () => mail.mailboxes.mailAccounts(),
    ownAddresses: () => mail.ownAddresses(),
    deliver: channels.deliver.bind(channels),
    outboxRowFor: (key: string): OutboxRow | undefined => outbox.latest(key),
    outboxRowOf: (message_id: string): OutboxRow | undefined => outbox.store.byMessageId(message_id),

    // An address without a channel has no backfill floor, but its last failure is still looked up.
    // The optional marks are left out when they do not apply, instead of being set to false.
    standingOf(address: string) {
      const account = channels.channelOf(address)?.account;
      const failure = mail.actionFailures.of(address);
      return {
        backfill_floor: account && mail.mailboxSync.backfillFloor(address),
        last_mailbox_failure: failure && {
          ...failure,
          ...(account?.transport === "gmail_connector" && { label: true }),
        },
        ...(account?.shadow_mode && { shadow_mode: true }),
      };
    },

    async changeFlags(record: MessageRecord, change: FlagChange): Promise<Writeback> {
      const source = writableSource(record);
      const { uid } = record;
      if (!source || uid === undefined) return "local_only";
      // A source other than IMAP can at most mark a mail as read. Adding only "\\Seen" qualifies;
      // adding "\\Flagged", or removing "\\Seen" to make a mail unread, does not, and ends as
      // "local_only".
      const onlyReads = change.remove.length === 0 && change.add.join() === "\\Seen";
      const written = await (source instanceof ImapMailSource
        ? source.changeFlags(uid, change)
        : onlyReads
          ? source.markRead?.(uid)
          : undefined);
      // A source without markRead also gives undefined, which counts as "local_only" and not as a
      // failure.
      return written === undefined ? "local_only" : written ? "written" : "failed";
    },

    async changeKeywords(record: MessageRecord, change: FlagChange): Promise<void> {
      const source = writableSource(record);
      // Keywords exist only on IMAP, and only on servers that support them. Elsewhere this does
      // nothing and says nothing, and the labels stay in the store.
      if (!(source instanceof ImapMailSource) || record.uid === undefined) return;
      if (await source.supportsKeywords()) await source.changeFlags(record.uid, change);
    },

    /** False for a desk that has no intake of its own, or that nobody holds. The next beat starts the run. */
    async giveToDesk(record: MessageRecord, desk: DeskRoute): Promise<boolean> {
      // The intake is fed from the raw email, so a record without a raw reference cannot be given
      // to the desk.
      if (desk !== "support" || record.raw_ref === undefined) return false;
      // The route is written only after the intake has accepted the mail, so a refusal leaves the
      // record as it was.
      if (!(await mail.intakeSupport(record, rawEmailOfRecord(record, raw)))) return false;
      messages.update(record.id, { route: desk });
      return true;
    },

    /** The key's outbox row tells what came of it. It throws when nothing was tried. */
    async sendWritten(key: string, input: ComposeInput, attachments: OutgoingAttachment[]): Promise<void> {
      const { account, subject, text = "", thread_id, in_reply_to } = input;
      // Its place in the conversation is that of the mail that it names, so that every attempt sends the same.
      const [answered] = in_reply_to === undefined ? [] : messages.withMessageId(in_reply_to);
      // These headers also carry a reply subject. It is used only when the input has no subject
      // and the answered mail was found in the store; otherwise an empty subject stays empty.
      const reply = buildReplyHeaders({
        subject: answered?.subject ?? "",
        reply_to_message_id: in_reply_to,
        references: answered?.references,
      });
      const headerOf = ({ name, email }: MessageAddress): string => formatFromHeader(name, email);
      const result = await channels.sendMail({
        from: account,
        idempotency_key: key,
        to: input.to?.map(headerOf) ?? [],
        cc: input.cc?.map(headerOf) ?? [],
        bcc: input.bcc?.map(headerOf) ?? [],
        headers: { ...reply, subject: subject || (answered ? reply.subject : "") },
        text,
        attachments,
        thread_ref: answered?.thread_id ?? thread_id,
      });
      // Any status but "refused" returns quietly, even if the mail is not out yet, and the caller
      // reads the outbox row. After a refusal the row's retry is given up before the error is
      // thrown, so that the outbox does not later send what the caller was told had failed.
      if (result.status !== "refused") return;
      const row = outbox.latest(key);
      if (row) outbox.giveUpRetry(row, "retry_refused", mail.brand.clock.now());
      throw new Error(result.message);
    },
  };
}

export type Mailboxes = ReturnType<typeof createMailboxes>;
