/*
 * Sends mail through a Gmail connector function that is passed in. A send checks the From address,
 * composes the raw message, looks for the conversation's thread, hands the mail over, and then
 * reads it back to learn which Message-ID and sender Gmail really used. Thread ids met on the way
 * go into an index that can be shared with other users of the mailbox, and alias checks are
 * remembered per mailer. The alias check has to come first, since a mismatch seen afterwards can
 * only be reported.
 */
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { normalizeEmailAlias, normalizeMailAddress } from "@plenvaro/contracts/mail";
import { NotSentError } from "../delivery/channel-error.ts";
import type { MailHealth } from "../email/mail-source.ts";
import type { Mailer, MailerAnswer, MailerRequest } from "../email/mailer.ts";
import { composeMail } from "../email/smtp/compose-mail.ts";
import { normalizeMessageId } from "../email/threads/reply-headers.ts";
import { fetchMessage, findByMessageId, GMAIL_ACTIONS, gmailHealth, type GmailRun } from "./actions.ts";
import { GmailThreadIndex } from "./mailbox-state.ts";
import { checkSendAs, sendAsRefusal, type SendAsStatus } from "./send-as.ts";

export interface GmailMailerOptions {
  address: string;
  run: GmailRun;
  now?: () => number;
  threads?: GmailThreadIndex;
}

/**
 * Caps the connector searches for one send, which run one after another.
 */
const THREAD_SEARCHES = 3;

export class GmailConnectorMailer implements Mailer {
  readonly address: string;
  private readonly run: GmailRun;
  private readonly now: () => number;
  private readonly threads: GmailThreadIndex;
  /**
   * Keyed by normalized address. It can hold failed checks too, so a remembered entry doesn't mean
   * that the alias is usable.
   */
  private readonly aliases = new Map<string, SendAsStatus>();

  constructor({ address, run, now = Date.now, threads = new GmailThreadIndex() }: GmailMailerOptions) {
    this.address = normalizeMailAddress(address);
    this.run = run;
    this.now = now;
    this.threads = threads;
  }

  /** Gmail files the sent mail itself, so no copy is given back. */
  async send(request: MailerRequest): Promise<MailerAnswer> {
    const expected = normalizeMailAddress(request.from);
    // The mailbox's own address needs no check. Both sides are normalized, so the comparison is
    // between like forms.
    if (expected !== this.address) await this.assertSendAs(expected);
    const raw = (await messageWithBlindCopies(request)).toString("base64url");
    const threadId = await this.threadFor(request);
    const sent = recordOf(await this.run(GMAIL_ACTIONS.send, { raw, ...(threadId && { threadId }) }));

    // The mail has left by now, so nothing about the read-back may fail the send. Without a
    // read-back, the requested id and sender stand in, and `confirmed` is left out.
    const readBack = await this.inspectSent(textOf(sent.messageId));
    const message_id = readBack?.message_id ?? request.message_id;
    // Filed under the id that Gmail really gave, because that is the one later replies will cite.
    this.threads.set(message_id, textOf(sent.threadId));
    const actual = readBack?.from ? normalizeMailAddress(readBack.from) : expected;
    const isAsAsked = normalizeEmailAlias(actual) === normalizeEmailAlias(expected);
    // The alias may have been removed since it was checked.
    if (!isAsAsked) this.aliases.delete(expected);
    return {
      message_id,
      ...(readBack?.message_id && { confirmed: true }),
      ...(!isAsAsked && { sender_mismatch: { expected, actual } }),
    };
  }

  async threadFor({
    in_reply_to,
    references = "",
  }: Pick<MailerRequest, "in_reply_to" | "references">): Promise<string | undefined> {
    // Nearest ancestor first: in_reply_to "<c@x>" with references "<a@x><b@x><c@x>" gives c, b, a.
    // The lookbehind also splits ids that have no space between them.
    const ids = [in_reply_to, ...references.split(/\s+|(?<=>)/).toReversed()];
    const candidates = [...new Set(ids.flatMap((id) => normalizeMessageId(id) ?? []))];
    // The whole chain is tried in the index before the first search, so an older ancestor that is
    // indexed beats a nearer one that would need the connector.
    const indexed = candidates.map((id) => this.threads.get(id)).find((thread_id) => thread_id !== undefined);
    if (indexed) return indexed;
    for (const id of candidates.slice(0, THREAD_SEARCHES)) {
      const thread_id = (await findByMessageId(this.run, id))?.thread_id;
      if (!thread_id) continue;
      this.threads.set(id, thread_id);
      return thread_id;
    }
    return undefined;
  }

  /** Gmail may have replaced the Message-ID and the sender. A mail that can't be read back has left all the same. */
  async inspectSent(gmailId: string | undefined): Promise<{ message_id?: string; from?: string } | undefined> {
    if (!gmailId) return undefined;
    const sent = await fetchMessage(this.run, gmailId, "metadata").catch(() => undefined);
    if (!sent) return undefined;
    const message_id = normalizeMessageId(sent.headers.get("message-id"));
    // `||` rather than `??`, so an empty header also falls back to the sender field.
    const from = sent.headers.get("from") || sent.sender;
    return { ...(message_id && { message_id }), ...(from && { from }) };
  }

  async verifySendAs(alias: string, { force = false }: { force?: boolean } = {}): Promise<SendAsStatus> {
    const address = normalizeMailAddress(alias);
    // Without `force`, a remembered status is returned whatever it says, even "unknown".
    const cached = force ? undefined : this.aliases.get(address);
    const status = cached ?? (await checkSendAs(this.run, address, new Date(this.now()).toISOString()));
    this.aliases.set(address, status);
    return status;
  }

  sendAsStatus(alias: string): SendAsStatus | undefined {
    return this.aliases.get(normalizeMailAddress(alias));
  }

  health(): Promise<MailHealth> {
    return gmailHealth(this.run);
  }

  /** Gmail would silently send from the primary address instead. A refusal never rests on an old answer. */
  private async assertSendAs(alias: string): Promise<void> {
    // A remembered "ok" is reused. Anything else, or nothing, is checked anew before the send is
    // refused.
    const status = await this.verifySendAs(alias, { force: this.sendAsStatus(alias)?.state !== "ok" });
    if (status.state === "ok") return;
    // Only a check that didn't complete is worth a retry; "not_authorized" stays until someone
    // changes the settings.
    const failure = { retryable: status.state === "unknown", token: `send_as_${status.state}` };
    throw new NotSentError(sendAsRefusal(status), failure);
  }
}

/** Gmail has no envelope: it reads blind copies from a header, which it takes out. */
async function messageWithBlindCopies(request: MailerRequest): Promise<Buffer> {
  const { message } = await composeMail(request);
  if (!request.bcc?.length) return message;
  // With to and cc emptied, the envelope's recipients are the blind copies alone. Attachments are
  // dropped because only this envelope is used, not the second message.
  const { envelope } = await composeMail({ ...request, to: [], cc: [], attachments: [] });
  // Put before the first header, so it becomes part of the header block. Further addresses go on
  // folded lines, which must begin with a space.
  return Buffer.concat([Buffer.from(`Bcc: ${envelope.to.join(",\r\n ")}\r\n`), message]);
}
