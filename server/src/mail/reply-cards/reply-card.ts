import { OPEN_APPROVAL_STATES, type ApprovalItem, type JsonObject } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { textsOf } from "@plenvaro/contracts/lenient";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import { AUTOMATIC_FEEDBACK } from "../../cards/index.ts";

/** Changes that carry a reply which a ledger records. */
const LEDGER_REPLIES: ReadonlySet<unknown> = new Set(["kol_reply", "b2b_reply"]);

export interface ReplyAnchors {
  /** Of the mails that the card answers, in the order found. */
  ids: string[];
  inbound_at?: string;
}

/** The reply cards that nobody has decided yet. */
export function waitingReplyCards({ cards }: Brand): ApprovalItem[] {
  return cards
    .list({ kind: ["outbound_draft", "staged_change"], state: [...OPEN_APPROVAL_STATES, "deferred"] })
    .filter(({ kind, payload }) => kind === "outbound_draft" || LEDGER_REPLIES.has(membersOf(payload).kind));
}

export function threadOfCard({ payload, subject }: ApprovalItem): string | undefined {
  return textOf(membersOf(payload).thread_ref) ?? (subject.object.type === "thread" ? subject.object.id : undefined);
}

export function anchorsOf(card: Pick<ApprovalItem, "payload">): ReplyAnchors {
  const [payload, reply] = [membersOf(card.payload), replyPartOf(card)];
  const singles = [
    reply.in_reply_to,
    payload.in_reply_to,
    reply.anchor_message_id,
    reply.message_id,
    payload.message_id,
    reply.message_row_id,
  ];
  const ids = [...singles, ...textsOf(reply.thread_message_ids)].flatMap((id) => textOf(id)?.trim() || []);
  const inbound_at = textOf(reply.inbound_at) ?? textOf(payload.inbound_at);
  return { ids: [...new Set(ids)], ...(inbound_at && { inbound_at }) };
}

/** Whether a person has had the card rewritten. Such a text is not the system's to replace. */
export function humanTouched(card: Pick<ApprovalItem, "payload">): boolean {
  const rewrite = replyPartOf(card).rewritten_from ?? membersOf(card.payload).rewritten_from;
  if (rewrite === undefined || rewrite === null) return false;
  return textOf(membersOf(rewrite).feedback)?.startsWith(AUTOMATIC_FEEDBACK) !== true;
}

function replyPartOf({ payload }: Pick<ApprovalItem, "payload">): Readonly<JsonObject> {
  const members = membersOf(payload);
  return membersOf(isRecord(members.after) ? members.after : payload) as JsonObject;
}
