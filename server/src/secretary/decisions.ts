import { isApprovedApproval, type ApprovalDecision, type ApprovalItem } from "@plenvaro/contracts";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { slotLabel, type AskedRecord, type MeetTerms, type Secretary } from "@plenvaro/secretary";
import { UNCLAIMED_OWNER } from "@plenvaro/work";
import { closeClaim, createClaim, formOf } from "./claim-cards.ts";
import type { Office } from "./office.ts";
import { MEET_SOURCE } from "./sources.ts";

interface Notice {
  to: string;
  /** The id of a question or a proposal. */
  about: string;
  outcome: "accepted" | "declined";
  /** It enters the event log, so it holds nothing that a person wrote. */
  title: string;
  summary: string;
}

/**
 * Does what a person decided on a card of the secretary, and nothing twice. Only the person whom it was made for
 * counts: whoever inherits a leaver's cards can't answer or agree in their name.
 */
export async function followDecision(office: Office, secretary: Secretary, card: ApprovalItem): Promise<void> {
  const claim = formOf(card);
  const { decision } = card;
  if (!claim || decision?.by !== card.subject.object.id) return;
  if (isApprovedApproval(card)) {
    if (claim.form === "held_answer") await release(office, secretary, claim.payload.asked_id, decision);
    if (claim.form === "meet") await bookMeeting(office, claim.payload, decision);
    if (claim.form === "task") claimTask(office, claim.payload, decision);
  } else if (card.state === "rejected") {
    if (claim.form === "held_answer") await declineQuestion(office, secretary.store.getAsked(claim.payload.asked_id));
    if (claim.form === "meet") await declineMeeting(office, claim.payload);
  }
}

export async function deliverAnswer(office: Office, record: AskedRecord): Promise<void> {
  const { id, asked_by, person_id, question, answer } = record;
  await closeClaim(office.brand, "held_answer", id);
  const title = `${office.chart.personName(person_id)} 回了你的问题`;
  await notify(office, {
    to: asked_by,
    about: id,
    outcome: "accepted",
    title,
    summary: `问：${question}\n答：${answer}`,
  });
}

async function release(office: Office, secretary: Secretary, id: string, decision: ApprovalDecision): Promise<void> {
  // An edit without a text must not send the draft that it was meant to replace.
  const edited = decision.action === "approve_edited" ? textOf(recordOf(decision.edited_payload).text) : undefined;
  if (edited?.trim() === "") return declineQuestion(office, secretary.store.getAsked(id));
  // A release that a crash cut short is stored, but may not have been delivered.
  await deliverAnswer(office, await secretary.releaseAnswer(decision.by, id, edited));
}

/** The question stays held, so that the person can still think better of it. */
async function declineQuestion(office: Office, record: AskedRecord | undefined): Promise<void> {
  if (record?.status !== "held") return;
  const title = `${office.chart.personName(record.person_id)} 这次没有回你的问题`;
  await notify(office, { to: record.asked_by, about: record.id, outcome: "declined", title, summary: record.question });
}

/** As a scheduled todo of each of the two. */
async function bookMeeting(office: Office, terms: MeetTerms, decision: ApprovalDecision): Promise<void> {
  const { work, chart } = office;
  const { meet_id, from, to, title, slots } = terms;
  const scheduled = slots[Number(decision.selected_option_id ?? 0)];
  if (!scheduled || !chart.memberIds().includes(from)) return;
  for (const [owner, other] of [
    [from, to],
    [to, from],
  ] as const) {
    const atThatTime = work.listTodos({ owner, from: scheduled.start, to: scheduled.end });
    if (atThatTime.some(({ origin }) => origin?.meet_id === meet_id)) continue;
    const note = `和 ${chart.personName(other)} 约的`;
    work.createTodo({ title, note, owner, scheduled, source: MEET_SOURCE, origin: { meet_id } });
  }
  const summary = `「${title}」定在 ${slotLabel(scheduled, work.tz_offset_minutes)}，已经排进你的日历。`;
  const agreed = `${chart.personName(to)} 答应了你约的会`;
  await notify(office, { to: from, about: meet_id, outcome: "accepted", title: agreed, summary });
}

/** The reason that they gave on the card stays theirs. */
function declineMeeting(office: Office, { meet_id, from, to, title }: MeetTerms): Promise<void> {
  const told = { title: `${office.chart.personName(to)} 这次约不上`, summary: `「${title}」可以换个时间再约。` };
  return notify(office, { to: from, about: meet_id, outcome: "declined", ...told });
}

function claimTask(
  { work, chart }: Office,
  { todo_id, position_id }: { todo_id: string; position_id: string },
  { by, reason }: ApprovalDecision,
): void {
  if (work.getTodo(todo_id)?.owner !== UNCLAIMED_OWNER) return;
  const isStillHeld = chart.activeAssignments(by).some(({ id }) => id === position_id);
  // A decided card can't ask back why the task is not a colleague's similar work.
  const distinct_reason = reason || "在秘书的卡上认领";
  work.claimTodo(todo_id, { person_id: by, position_id: isStillHeld ? position_id : undefined, distinct_reason });
}

async function notify({ brand, chart }: Office, { about, outcome, ...card }: Notice): Promise<void> {
  if (!chart.memberIds().includes(card.to)) return;
  await createClaim(brand, { ...card, form: "notice", payload: { about }, dedupe: `${about}:${outcome}` });
}
