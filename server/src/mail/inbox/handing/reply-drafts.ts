/*
 * Turns an inbound mail into a reply card for a holder. draftByRule takes the whole path: it
 * decides whether the mail gets a draft, picks the holder, collects the conversation and the
 * brand's facts, asks the model, and passes the finished draft to proposeReply. The other
 * functions are the single steps of that path. The form ties them together, since it goes into the
 * dedupe key that is written on the card and looked up before the next draft.
 */
import { replySubject } from "@plenvaro/channels/email";
import type { DestinationAction, MessageRecord, RuleResolution } from "@plenvaro/channels/messages";
import type { BrandAnchor } from "../../../assembly/brand.ts";
import { type FinishedDraft, groundDraft } from "../../../cards/index.ts";
import { RULE_DRAFT_FORM } from "../card-forms.ts";
import { proposeMail } from "../cards.ts";
import { copiesOf, originOf, type InboxContext } from "../context.ts";
import {
  fenced,
  fencedMail,
  mailTextOf,
  promptOf,
  threadContextLines,
  UNTRUSTED_DATA_RULE,
} from "../sorting/prompts.ts";
import { holderOf } from "./positions.ts";

/**
 * The word "instruction" in this prompt refers to the field of that name in the request that
 * draftByRule builds, so the two have to change together.
 */
const RULE_DRAFT_SYSTEM = [
  "替品牌给这封来信起草回信，用来信的语言，照 instruction 写。不知道的事不要编，不要许诺退款、折扣或时间。只输出信的正文。",
  UNTRUSTED_DATA_RULE,
].join("\n");

/** A mail and what was said before it, as a model gets them for a reply. */
export function conversationOf({ store }: InboxContext, mail: MessageRecord) {
  // The mail itself is left out here because fencedMail adds it below, and it would otherwise
  // reach the model twice. A first mail in a thread has no earlier lines, and then the whole
  // "earlier" field is absent.
  const earlier = threadContextLines(store.thread(mail.thread_id), { exclude: mail.id });
  return { ...(earlier.length > 0 && { earlier: fenced(earlier.join("\n"), 4200) }), ...fencedMail(mailTextOf(mail)) };
}

/**
 * With form "f" and mail id "m1" the key is "f:m1", so one mail can have a card for each form.
 */
export function replyKey(form: string, mail: MessageRecord): string {
  return `${form}:${mail.id}`;
}

/** The brand's facts for a reply to this mail, as far as the holder may read them. */
export function groundReply({ brand }: InboxContext, { person_id, assignment }: BrandAnchor, mail: MessageRecord) {
  const actor = { workspace_id: brand.id, person_id, assignment_id: assignment.id, role_id: assignment.role_id };
  return groundDraft(brand, actor, {
    query: `${mail.subject}\n${mail.text}`,
    inbound: mail.text,
    run_id: `reply_${mail.id}`,
  });
}

export async function proposeReply(
  { brand }: InboxContext,
  holder: BrandAnchor,
  mail: MessageRecord,
  { form, draft, matter_id, rule_id }: { form: string; draft: FinishedDraft; matter_id?: string; rule_id?: string },
): Promise<string | undefined> {
  // A draft without text ends here: no card is made, and the caller gets undefined.
  if (draft.text === "") return undefined;
  const subject = replySubject(mail.subject);
  const card_id = await proposeMail(brand, holder, {
    dedupe_key: replyKey(form, mail),
    title: `回信：${subject}`,
    thread_id: mail.thread_id,
    matter_id,
    to: mail.from.email,
    subject,
    text: draft.text,
    payload: { form, message_id: mail.id, inbound_at: mail.received_at, rule_id, ...draft.fields },
  });
  // The draft is told of its place only once there is a card, because it needs the stored card and
  // not just the id.
  if (card_id) await draft.placed(brand.cards.require(card_id));
  return card_id;
}

/** A rule drafts once for a mail, and never an answer to a bounce or an automatic reply. */
export async function draftByRule(
  context: InboxContext,
  mail: MessageRecord,
  { rule, action }: NonNullable<RuleResolution["draft"]>,
  destination: DestinationAction | undefined,
): Promise<void> {
  const { brand, model } = context;
  if (originOf(context, mail) !== "person") return;
  // The key holds the record's id, so another copy of the same mail has another key. That is why
  // the copies are searched too, before a model call is spent.
  const hasCard = (copy: MessageRecord) => brand.cards.list({ dedupe_key: replyKey(RULE_DRAFT_FORM, copy) }).length > 0;
  if (copiesOf(context, mail).some(hasCard)) return;
  // The holder of the position that the rule hands the mail to comes first. Without such a
  // destination, or when nobody holds it, the brand's anchor takes the draft, and with neither
  // there is no draft.
  const holder =
    (destination?.type === "hand_to" && holderOf(context, destination.position_id, rule.by)) || brand.anchor();
  if (!holder) return;
  const request = { instruction: action.instruction ?? "礼貌地回应来信", ...conversationOf(context, mail) };
  const basis = await groundReply(context, holder, mail);
  const system = [RULE_DRAFT_SYSTEM, basis.prompt].filter(Boolean).join("\n\n");
  // When the model gives nothing, finish still runs, on an empty text.
  const draft = basis.finish((await model.ask("message_rule_draft", promptOf(system, request))) ?? "");
  await proposeReply(context, holder, mail, { form: RULE_DRAFT_FORM, draft, rule_id: rule.id });
}
