/*
 * Reads mail from two places, the local store and a history fetch through the sync, and reduces
 * both to the same small record. Both paths end in learnerMailOf, so a mail has the same shape
 * whichever way it came.
 */
import type { MailboxSync } from "@plenvaro/channels/email";
import type { MessageRecord } from "@plenvaro/channels/messages";
import type { LearnerMail, LearnerMailSource } from "../knowledge/imports/mail-look-back.ts";
import type { Road } from "./channels.ts";

/**
 * The limit for one read of the store. Nothing pages past it.
 */
const MOST_STORED_MAILS = 20_000;

/** The brand's mail as the knowledge learner reads it. */
export function createLearnerMailSource(road: Road, sync: MailboxSync): LearnerMailSource {
  const { brand, mailboxes, messages, outbox, list } = road;
  return {
    accounts: () => mailboxes.mailAccounts().map(({ address }) => address),
    stored: () => messages.list({ limit: MOST_STORED_MAILS }).map(learnerMailOf),
    async history(account, since) {
      // Until its folders have been listed, the sync knows only the inbox, and the replies are in Sent.
      await list.find(account)?.listFolders();
      const { records, supported } = await sync.history(account, since);
      return { records: records.map(learnerMailOf), supported };
    },
    // Message ids from the brand's outbox, by which mail sent through it can be told from mail
    // written elsewhere.
    machineSent: () => outbox.store.messageIds(brand.id),
  };
}

/**
 * Optional fields are left out instead of being set to undefined. An empty sender name is dropped
 * as well, and `sent` is either true or absent.
 */
function learnerMailOf(record: MessageRecord): LearnerMail {
  const { id, thread_id, message_id, from, subject, text, date, headers, triage, folder_kind } = record;
  return {
    id,
    thread_id,
    ...(message_id !== undefined && { message_id }),
    from: { email: from.email, ...(from.name && { name: from.name }) },
    subject,
    text,
    date,
    headers,
    ...(triage?.kind && { kind: triage.kind }),
    ...(folder_kind === "sent" && { sent: true }),
  };
}
