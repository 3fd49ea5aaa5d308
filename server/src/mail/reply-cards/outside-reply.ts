import { hash } from "node:crypto";
import type { MessageRecord } from "@plenvaro/channels/messages";
import type { ApprovalItem } from "@plenvaro/contracts";
import { EMAIL_ACTOR, type MailContext } from "../mail-context.ts";
import { anchorsOf, threadOfCard, waitingReplyCards } from "./reply-card.ts";

const ANSWERED_OUTSIDE = "已经在邮箱里直接回了";

/** Expires the waiting reply cards of a thread that somebody has answered from the mailbox itself. Gives their number. */
export async function closeAnsweredCards(context: MailContext, record: MessageRecord): Promise<number> {
  if (!isOutsideReply(context, record)) return 0;
  const { brand } = context;
  const thread = hash("sha256", record.thread_id).slice(0, 16);
  let closed = 0;
  for (const card of waitingReplyCards(brand)) {
    try {
      // A Date header has whole seconds.
      const isLater = Date.parse(record.date) >= Math.floor(Date.parse(card.created_at) / 1000) * 1000;
      if (!isLater || !threadsOf(context, card).includes(record.thread_id)) continue;
      if (!(await brand.cards.expireNow(card.id, ANSWERED_OUTSIDE))) continue;
      closed += 1;
      const payload = { approval_item_id: card.id, thread, reason: "replied_in_mailbox" };
      brand.events.append({ type: "message.card_closed_outside", actor: EMAIL_ACTOR, payload });
    } catch (error) {
      brand.server.report(`closing ${card.id} after a reply from the mailbox`, error);
    }
  }
  return closed;
}

/** Only the Sent folder proves that we sent a mail: anybody can put our address into a From header. */
function isOutsideReply(context: MailContext, record: MessageRecord): boolean {
  if (record.folder_kind !== "sent" || record.thread_id === "") return false;
  if (record.headers["auto-submitted"]?.toLowerCase().startsWith("auto")) return false;
  return record.message_id === undefined || !context.outbox.store.byMessageId(record.message_id);
}

function threadsOf({ messages }: MailContext, card: ApprovalItem): string[] {
  if (card.kind === "outbound_draft") return [threadOfCard(card) ?? []].flat();
  const answered = anchorsOf(card).ids.flatMap((id) => messages.get(id) ?? messages.withMessageId(id));
  return answered.map(({ thread_id }) => thread_id);
}
