import { intakeKeyOf, type SqliteRawStore } from "@plenvaro/channels/delivery";
import type { MessageRecord, MessageStore } from "@plenvaro/channels/messages";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import type { MailContext } from "../mail-context.ts";

export interface Purged {
  messages: number;
  raw: number;
}

/** For a mailbox that is disconnected for good. Its mail stays at the provider. */
export function purgeLocalMailCopies({ messages, raw, stores }: MailContext, address: string): Purged | undefined {
  const mailbox = normalizeMailAddress(address);
  if (mailbox === "") return undefined;
  const purged = removeMessages(messages, raw, ({ account }) => normalizeMailAddress(account) === mailbox);
  // The pipeline's events hold a mail's text too, and a queued one would still start a run.
  stores.eraseEvents(({ dedupe_key }) => {
    const message_id = intakeKeyOf(dedupe_key);
    return message_id !== undefined && messages.withMessageId(message_id).length === 0;
  });
  return purged;
}

/** What somebody wrote, and what was written to them. The outbox holds neither words nor recipients. */
export function eraseCorrespondent({ messages, raw, stores }: MailContext, address: string): number {
  const isTheirs = ({ email }: { email: string }): boolean => normalizeMailAddress(email) === address;
  const purged = removeMessages(messages, raw, ({ from, to, cc, bcc }) => [from, ...to, ...cc, ...bcc].some(isTheirs));
  return purged.messages + purged.raw + raw.eraseSubject(address) + stores.eraseSender(address);
}

/** The raw records go before the rows are gone for good: only the rows know of them. */
function removeMessages(store: MessageStore, raw: SqliteRawStore, matches: (record: MessageRecord) => boolean): Purged {
  return store.transaction(() => {
    const records = store.detach(matches);
    const refs = records.flatMap(({ raw_ref, attachments }) => [raw_ref, ...attachments.map(({ ref }) => ref)]);
    return { messages: records.length, raw: raw.eraseAll([...new Set(refs.flatMap((ref) => ref || []))]) };
  });
}
