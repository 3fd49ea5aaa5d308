import { replySubject } from "@plenvaro/channels/email";
import { bareMessageId, isOwnMessage, type MessageRecord } from "@plenvaro/channels/messages";
import { scrubSecrets, type ApprovalItem } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import type { Matter } from "@plenvaro/work";
import type { ReplyDefaults } from "../../runs/run-part.ts";
import type { MailContext } from "../mail-context.ts";
import { anchorsOf, threadOfCard } from "../reply-cards/reply-card.ts";

const ADDRESS = /[^\s<>,;"]{1,64}@[^\s<>,;"]{1,255}/;

export function threadOfMatter({ context }: Matter): string | undefined {
  return context.pinned.find(({ type }) => type === "thread")?.id;
}

/** Whom a reply goes to: where the sender asks for answers, unless that is one of our own addresses. */
export function replyAddressOf(
  { headers, from }: Pick<MessageRecord, "headers" | "from">,
  ownAddresses: readonly string[],
): string {
  const header = headers["reply-to"] ?? "";
  const asked = normalizeMailAddress(ADDRESS.exec(header.slice(header.lastIndexOf("<") + 1))?.[0]);
  return asked === "" || ownAddresses.includes(asked) ? from.email : asked;
}

/** What a draft in a mail conversation needn't spell out. */
export function replyDefaultsOf(context: MailContext, matter: Matter): ReplyDefaults | undefined {
  const external_id = threadOfMatter(matter);
  if (external_id === undefined) return undefined;
  const latest = theirMails(context, external_id).at(-1);
  if (!latest) return { external_id, participants: [] };
  const participants = [replyAddressOf(latest, context.ownAddresses())];
  // A secret in the customer's subject would have the card blocked.
  return { external_id, participants, reply_subject: replySubject(scrubSecrets(latest.subject).text) };
}

/**
 * The mail that a card answers: the one that it names, or else the latest of its thread that was there when the card was
 * decided. A mail that comes later must not change what a second attempt sends.
 */
export function answeredMailOf(context: MailContext, card: ApprovalItem): MessageRecord | undefined {
  const { messages } = context;
  const thread_id = threadOfCard(card);
  const names = [textOf(membersOf(card.payload).reply_to) ?? [], anchorsOf(card).ids].flat();
  const named = names
    .flatMap((name) => messages.get(bareMessageId(name)) ?? messages.withMessageId(name))
    .find((record) => thread_id === undefined || record.thread_id === thread_id);
  if (named || thread_id === undefined) return named;
  const decided_ms = Date.parse(card.decision?.at ?? card.updated_at);
  const known = theirMails(context, thread_id).filter(({ received_at }) => Date.parse(received_at) <= decided_ms);
  return known.at(-1) ?? messages.thread(thread_id)[0];
}

/** In the order of their arrival: a sender sets the Date header as they like. */
export function theirMails(context: MailContext, thread_id: string): MessageRecord[] {
  const own = context.ownAddresses();
  return context.messages
    .thread(thread_id)
    .filter((record) => !isOwnMessage(record) && !own.includes(record.from.email))
    .sort((a, b) => Date.parse(a.received_at) - Date.parse(b.received_at));
}
