/*
 * Turns a written answer into a card that proposes an outbound email, and works out on what terms
 * it may leave. The terms are taken beforehand with `termsOf` and handed in, so the card records
 * those and not newer ones. It also carries a function that works them out afresh, which lets a
 * later halt or a changed mailbox count. Mailbox, recipient and action are looked up at each call
 * and not kept.
 */
import { replySubject } from "@plenvaro/channels/email";
import { type Actor, type ApprovalItem, type GateVerdict, scrubSecrets } from "@plenvaro/contracts";
import { singleSpaced } from "@plenvaro/contracts/lenient";
import { commitmentKnown, cutCharacters } from "@plenvaro/contracts/text";
import { composeEmailReply } from "@plenvaro/support-core/mail";
import type { Brand } from "../../assembly/brand.ts";
import { computeApprovedDraftHash, outwardFields } from "../../cards/index.ts";
import { replyAddressOf } from "../../mail/index.ts";
import type { Mail } from "../../mail/mail.ts";
import type { SupportMail } from "../../mail/slots.ts";
import { actionOf, checkDraftMandate, recipientsFor } from "../../runs/index.ts";
import { noteOf } from "../judgment/notes.ts";
import type { ScoredAnswer } from "./written-answer.ts";

const SUMMARY_CHARS = 120;
const WAITS = noteOf("pending_review", { escalate: false }, undefined, { first_response_breached: false });

/** The mailbox that a mail came to, as it is set now. */
export function accountOf({ mailboxes }: Mail, { record }: SupportMail) {
  // Undefined once the mailbox is no longer set up. `termsOf` then falls back to L1, and the reply
  // is composed without a signature name.
  return mailboxes.mailAccounts().find(({ address }) => address === record.account);
}

/** Empty where the answer would go to ourselves. */
export function recipientOf(desk: Mail, { record }: SupportMail): string {
  const own = desk.ownAddresses();
  const address = replyAddressOf(record, own);
  // `proposeAnswer` doesn't check for the empty string, so its caller has to do that before
  // proposing.
  return own.includes(address) ? "" : address;
}

/** The position's own terms. Under the halt, or once the mailbox was switched off, an answer waits for a person. */
export function termsOf(brand: Brand, desk: Mail, mail: SupportMail) {
  const actor = actorOf(brand, mail);
  const action = actionOf(brand, actor, ({ draft_channel }) => draft_channel === "email");
  const account = accountOf(desk, mail);
  const isHalted = brand.halt.isHalted("all") || brand.halt.isHalted("outbound");
  // Needs all of it at once: a mailbox that still exists, direct replies set to true, no shadow
  // mode and no halt. An unset `direct_reply` counts as no.
  const mayLeave = account?.direct_reply === true && !account.shadow_mode && !isHalted;
  // Without an email action, or where the mail may not leave, the level drops to L1 whatever the
  // action allows. The mandate is checked against the action itself, so its result doesn't hide
  // behind the lowered level.
  return {
    level: action && mayLeave ? action.level : ("L1" as const),
    mandate_check: checkDraftMandate(brand, actor, action),
  };
}

export interface ProposedAnswer {
  written: ScoredAnswer;
  /** Those for which the day's place was taken. They can only get stricter. */
  terms: ReturnType<typeof termsOf>;
  dedupe_key: string;
  gates: string[];
  gate_verdict: GateVerdict;
}

export function proposeAnswer(
  brand: Brand,
  desk: Mail,
  mail: SupportMail,
  { written, terms, ...card }: ProposedAnswer,
): Promise<ApprovalItem> {
  const { record, matter } = mail;
  const actor = actorOf(brand, mail);
  // Falls back to the holder of the role both where there is no email action and where the action
  // names no route.
  const { route_to: rule = "role_holder" } = actionOf(brand, actor, (own) => own.draft_channel === "email") ?? {};
  const to = recipientOf(desk, mail);
  // A secret in the customer's subject would have the card blocked.
  const subject = replySubject(scrubSecrets(record.subject).text);
  // This one text feeds the summary, the body and the hash of the draft. The hash covers the plain
  // subject and this text, not the card's prefixed title, so body and hash have to keep using the
  // same two values.
  const text = composeEmailReply({
    question: written.question,
    from_display: record.from.name,
    answer: written.text,
    signature: accountOf(desk, mail)?.sender_name,
  });
  // The sources that the answer really used serve twice below: their texts decide whether a
  // commitment is known, and their ids become the citations.
  const { used } = written.score;
  const { level, mandate_check } = terms;
  // Either reason is enough: a level above L1 with a mandate that isn't kept waits just as L1
  // does. Each recipient is then given the reason `WAITS`.
  const waits = level === "L1" || !mandate_check.within;
  // `automation` holds the terms as they were handed in, while `termsNow` reads halt, mailbox and
  // mandate again whenever it is called. Replacing it by the stored terms would make a halt after
  // the proposal go unnoticed there.
  return brand.cards.propose({
    kind: "outbound_draft",
    role_id: actor.role_id,
    dedupe_key: card.dedupe_key,
    title: `回信：${subject}`,
    summary: cutCharacters(singleSpaced(text), SUMMARY_CHARS),
    payload: {
      channel: "email",
      to: { type: "contact", id: to },
      recipients: [to],
      body: { subject, text },
      approved_draft_hash: computeApprovedDraftHash({ title: subject, text }),
      thread_ref: record.thread_id,
      reply_to: record.id,
      ...outwardFields({ commitment_known: commitmentKnown(used.map((source) => source.text)) }),
    },
    proposer: { kind: "agent", id: actor.assignment_id, assignment_id: actor.assignment_id },
    subject: { object: { type: "thread", id: record.thread_id }, matter_id: matter.id },
    evidence: {
      source_events: [],
      provenance: { seen: [] },
      citations: used.map(({ id }) => ({ fact_card_id: id })),
    },
    automation: { level_at_creation: level, mandate_check },
    routing: {
      recipients: recipientsFor(rule, actor).map((recipient) => ({ ...recipient, ...(waits && { reason: WAITS }) })),
      rule,
      escalation: { after_hours: 24, business_hours: true, chain: ["owner"], escalated_at: [] },
      separation_of_duties: false,
    },
    priority: "queue",
    context: { confident_reply: true, gates: card.gates, gate_verdict: card.gate_verdict },
    live: { termsNow: () => termsOf(brand, desk, mail) },
  });
}

/**
 * The holder's own id is the assignment, and the person is a separate field. The card names the
 * assignment as its proposer, so the two must not be swapped.
 */
function actorOf({ id: workspace_id }: Brand, { holder }: SupportMail): Required<Actor> {
  return { workspace_id, person_id: holder.person_id, assignment_id: holder.id, role_id: holder.role_id };
}
