import type { MailboxChange, MailboxView } from "@plenvaro/api/routes/mail/mailboxes";
import type { MailWorld, TestMailbox } from "@plenvaro/channels/testing";
import type { BeatReport } from "../mail/mail.ts";
import { dataOf, type Client } from "./client.ts";

export type ConnectedMailbox = TestMailbox & { connection_id: string };

/**
 * Connects a new mailbox of the mail world to an owner's brand. What is delivered to it from now on is new mail, and so
 * is anything else whose internal date is not before the server's clock.
 */
export async function connectMailbox(
  owner: Client,
  source: MailWorld | TestMailbox,
  settings?: MailboxChange,
): Promise<ConnectedMailbox> {
  const mailbox = "createMailbox" in source ? await source.createMailbox() : source;
  const { address, password, imap, smtp } = mailbox;
  const { connection_id } = await dataOf(owner.post<MailboxView>("/v1/mailboxes", { address, password, imap, smtp }));
  if (settings) await dataOf(owner.patch(`/v1/mailboxes/${connection_id}`, settings));
  return Object.assign(mailbox, { connection_id });
}

/** A whole beat of the mail timer that begins after this call. Runs that it starts may still be live. */
export function pollMail(person: Client): Promise<BeatReport> {
  return dataOf(person.post<BeatReport>("/v1/channels/poll", {}));
}
