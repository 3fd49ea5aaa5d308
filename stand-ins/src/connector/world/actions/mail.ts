/*
 * Lists, reads and sends mail on the threads and messages held in `state`. Both sending actions
 * settle on a thread and pass it to `recordOutbound`; separate parts and a raw mail are first
 * brought to the same shape by `writtenMail` and `parsedMail`. Listing messages picks them with
 * `isInbound` or with the test that `searchIn` builds, and `summaryOf` shapes each hit. Fetching
 * one message extends that same summary.
 */
import { parseMail } from "@plenvaro/channels/email";
import { GMAIL_ACTIONS, gmailSearch } from "@plenvaro/channels/gmail";
import { addressesOf } from "@plenvaro/channels/messages";
import { StandInError } from "../../../stand-in-error.ts";
import { type ActionInput, reading, type StandInAction, writing } from "../action.ts";
import { optionalNumber, optionalText, optionalTexts, requiredText, requiredTexts } from "../inputs.ts";
import { labelsOf, messageIdHeader, messageOf, openThread, rawOf, recordOutbound } from "../mail.ts";
import { type StandInMessage, type StandInState, threadOf } from "../state.ts";

interface WrittenMail {
  to: string[];
  subject: string;
  body: string;
  from: string | undefined;
}

export const MAIL_ACTIONS: readonly StandInAction[] = [
  reading("gmail.list_threads", (input, { state }) => {
    const query = optionalText(input, "query")?.toLowerCase();
    const threads = state.threads
      .toReversed()
      .filter(({ participants }) => !query || participants.some((address) => query.includes(address)))
      .slice(0, Math.max(0, optionalNumber(input, "maxResults") ?? 20))
      .map((thread) => ({
        ...structuredClone(thread),
        threadId: thread.id,
        messages: structuredClone(thread.message_ids.map((id) => messageOf(state, id))),
      }));
    return { threads, count: threads.length };
  }),

  /** Takes the parts of a mail, or a whole one in `raw`. */
  writing(GMAIL_ACTIONS.send, async (input, ctx) => {
    const raw = optionalText(input, "raw");
    // When `raw` is given, the separate parts are not read. Parsing ends before a thread is
    // chosen, so a raw mail without recipients fails before anything is recorded.
    const { to, subject, body, from } = raw === undefined ? writtenMail(input) : await parsedMail(raw, ctx.now);
    const threadId = optionalText(input, "threadId");
    const thread = threadId === undefined ? openThread(ctx, subject, to) : threadOf(ctx.state, threadId);
    return recordOutbound(ctx, thread, to, subject, body, from);
  }),

  writing("gmail.reply_to_thread", (input, ctx) => {
    const thread = threadOf(ctx.state, requiredText(input, "threadId"));
    // Without `to`, the reply goes to all participants of the thread. The copy keeps the thread's
    // own array from being handed on as the recipient list.
    const to = optionalTexts(input, "to") ?? [...thread.participants];
    return recordOutbound(
      ctx,
      thread,
      to,
      optionalText(input, "subject") ?? thread.subject,
      requiredText(input, "body"),
    );
  }),

  /** Without a search, whatever people have written. */
  reading(GMAIL_ACTIONS.list, (input, { state, now }) => {
    const query = optionalText(input, "query");
    // Only the boolean `true` lets spam and trash in; the text "true" does not. With a query the
    // inbound rule no longer applies, so sent mail can match too.
    const matches = query === undefined ? isInbound : searchIn(state, query, input.includeSpamTrash === true, now);
    // Newest first, and cut only after sorting, so the cap (100 by default) drops the oldest
    // matches.
    const messages = state.messages
      .filter(matches)
      .toSorted((a, b) => Date.parse(b.at) - Date.parse(a.at))
      .slice(0, Math.max(0, optionalNumber(input, "maxResults") ?? 100))
      .map(summaryOf);
    // The estimate counts what is returned, not what matched before the cap, and the null token
    // tells callers that no further page follows.
    return { messages, nextPageToken: null, resultSizeEstimate: messages.length };
  }),

  reading(GMAIL_ACTIONS.fetch, (input, { state }) => {
    const message = messageOf(state, requiredText(input, "messageId"));
    const headers = [
      { name: "Message-ID", value: messageIdHeader(message) },
      { name: "From", value: message.from },
    ];
    return { ...summaryOf(message), messageText: message.body, raw: rawOf(message), payload: { headers } };
  }),
];

function writtenMail(input: ActionInput): WrittenMail {
  return {
    to: [...requiredTexts(input, "to"), ...(optionalTexts(input, "extraRecipients") ?? [])],
    body: requiredText(input, "body"),
    subject: optionalText(input, "subject") ?? "(no subject)",
    from: optionalText(input, "fromEmail"),
  };
}

async function parsedMail(raw: string, now: string): Promise<WrittenMail> {
  const bytes = Buffer.from(raw, "base64url");
  const { mime, from, to, cc, subject } = await parseMail({ uid: 0, mailbox: "SENT", source: "", bytes }, now);
  // Cc and bcc recipients join one list with `to`, so the result no longer tells them apart.
  // Doubles are kept: an address in both `to` and `cc` stands there twice.
  const recipients = [...to, ...cc, ...addressesOf(mime.bcc)].map(({ email }) => email);
  if (recipients.length === 0) throw new StandInError("invalid_input", "这封信没有收件人");
  // `||` rather than `??`, so that an empty sender address also becomes undefined.
  return { to: recipients, subject, body: mime.text?.trimEnd() ?? "", from: from.email || undefined };
}

function isInbound({ direction }: StandInMessage): boolean {
  return direction === "inbound";
}

function searchIn(state: StandInState, query: string, withSpamAndTrash: boolean, now: string) {
  // Queries name labels, whereas messages carry label ids, so this translates one to the other
  // without regard to case. It knows the labels in `state.labels` only.
  const labelNamed = (name: string): string | undefined =>
    state.labels.find((label) => label.name.toLowerCase() === name.toLowerCase())?.id;
  const matches = gmailSearch(query, { now_ms: Date.parse(now), labelNamed });
  return (message: StandInMessage): boolean => {
    const labels = labelsOf(message);
    // This comes before the query is asked, so even a search for spam finds nothing unless
    // `withSpamAndTrash` is set.
    if (!withSpamAndTrash && (labels.includes("SPAM") || labels.includes("TRASH"))) return false;
    return matches({ labels, received_ms: Date.parse(message.at), message_id: messageIdHeader(message) });
  };
}

/**
 * `internalDate` is the same moment as `messageTimestamp`, as epoch milliseconds in text: one
 * second after the epoch gives "1000".
 */
function summaryOf(message: StandInMessage) {
  const { id, thread_id, subject, from, to, at } = message;
  return {
    messageId: id,
    threadId: thread_id,
    labelIds: labelsOf(message),
    subject,
    sender: from,
    to: to.join(", "),
    messageTimestamp: at,
    internalDate: String(Date.parse(at)),
  };
}
