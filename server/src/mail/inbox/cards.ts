import { isApprovedApproval, type ApprovalInput, type ApprovalItem, type JsonObject } from "@plenvaro/contracts";
import { recordOf, singleSpaced, textOf } from "@plenvaro/contracts/lenient";
import { cutCharacters } from "@plenvaro/contracts/text";
import type { Brand, BrandAnchor } from "../../assembly/brand.ts";
import { computeApprovedDraftHash, LIVE_CARD_STATES } from "../../cards/index.ts";
import { addressedToHolder } from "../../schedule/index.ts";
import { mail } from "../feature.ts";

export interface MailDraft {
  dedupe_key: string;
  title: string;
  summary?: string;
  thread_id: string;
  matter_id?: string | undefined;
  to: string;
  subject: string;
  text: string;
  /** With its `form`, by which its deliverer knows it. */
  payload: JsonObject;
}

const SUMMARY_CHARS = 120;

/** What every card of the inbox has that waits for one person. */
export function cardFor({
  person_id,
  assignment,
}: BrandAnchor): Pick<ApprovalInput, "routing" | "priority" | "evidence" | "automation" | "proposer" | "role_id"> {
  return {
    ...addressedToHolder(person_id),
    role_id: assignment.role_id,
    proposer: { kind: "agent", id: assignment.id, assignment_id: assignment.id },
  };
}

/** Nothing for a draft that the bus blocks, such as one with a key in it, or that a marketplace would refuse. */
export async function proposeMail(brand: Brand, holder: BrandAnchor, draft: MailDraft): Promise<string | undefined> {
  const { dedupe_key, title, thread_id, matter_id, to, subject, text } = draft;
  const refusal = await brand.server.shared(mail).relayRefusal?.({ recipients: [to], subject, body: text });
  if (refusal) return undefined;
  const card = await brand.cards.propose({
    ...cardFor(holder),
    kind: "outbound_draft",
    dedupe_key,
    title,
    summary: draft.summary ?? cutCharacters(singleSpaced(text), SUMMARY_CHARS),
    subject: { object: { type: "thread", id: thread_id }, ...(matter_id && { matter_id }) },
    payload: {
      ...draft.payload,
      channel: "email",
      to: { type: "contact", id: to },
      recipients: [to],
      thread_ref: thread_id,
      body: { subject, text },
      approved_draft_hash: computeApprovedDraftHash({ title: subject, text }),
    },
  });
  return card.state === "blocked" ? undefined : card.id;
}

export function bodyOf({ payload }: ApprovalItem): { subject: string; text: string } {
  const { subject, text } = recordOf(recordOf(payload).body);
  return { subject: textOf(subject), text: textOf(text) };
}

export function wasApproved(card: ApprovalItem): boolean {
  return isApprovedApproval(card) || card.state === "applied";
}

export function waitingCards({ cards }: Brand): ApprovalItem[] {
  return cards.list({ state: [...LIVE_CARD_STATES] });
}

/** The cards about a conversation, or about one of the matters that it went to. */
export function cardsAbout(
  cards: readonly ApprovalItem[],
  thread_id: string,
  matter_ids: readonly string[],
): ApprovalItem[] {
  return cards.filter(({ subject, evidence }) => {
    const thread = [subject.object, ...evidence.provenance.seen].find(({ type }) => type === "thread");
    const matter_id = subject.matter_id ?? subject.work_item_id;
    return thread?.id === thread_id || (matter_id !== undefined && matter_ids.includes(matter_id));
  });
}

/** For a conversation that needs no answer any more. Gives the number of cards that really expired. */
export async function expireThreadCards(
  brand: Brand,
  {
    thread_id,
    matter_ids,
    reason,
    person_id,
  }: { thread_id: string; matter_ids: string[]; reason: string; person_id: string },
): Promise<number> {
  const people = new Set([person_id, brand.anchor()?.person_id ?? brand.server.startup.person_id]);
  const theirs = waitingCards(brand).filter(({ routing }) =>
    routing.recipients.some(({ person }) => people.has(person)),
  );
  // A card that was decided meanwhile can't expire, and stays as it was decided.
  const outcomes = await Promise.allSettled(
    cardsAbout(theirs, thread_id, matter_ids).map(({ id }) => brand.cards.expireNow(id, reason)),
  );
  return outcomes.filter((outcome) => outcome.status === "fulfilled" && outcome.value).length;
}
