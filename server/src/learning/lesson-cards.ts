/*
 * Turns pooled lessons into cards and carries the answers back into the pool and the skill
 * registry. Each proposal travels as the card's payload, so following a card needs nothing but the
 * card and the pool. The pool also keeps the last standing acted on for each card, and comparing
 * it with the present one decides whether there is anything to do. A changed answer is thus
 * followed again, while a repeated call does nothing.
 */
import { type ApprovalDecision, type ApprovalItem, isApprovedApproval } from "@plenvaro/contracts";
import {
  acceptRepeats,
  applyLessonDecision,
  dailyProposals,
  type FilteredLessons,
  type LessonCard,
  type LessonProposal,
  liftRejection,
} from "@plenvaro/learning";
import { LESSON_CARD } from "./card-kinds.ts";
import {
  announce,
  editedTextOf,
  type LearningContext,
  learningTargetOf,
  raiseCard,
  UNDECIDED_STATES,
} from "./learning-context.ts";
import { assignmentsOf } from "./lesson-desk.ts";

/** Where a card stands. One that is "lapsed" ended without an answer. */
type Standing = "accept" | "reject" | "open" | "lapsed";

export async function proposeLessons(
  context: LearningContext,
  now: string,
): Promise<{ cards: string[]; filtered: FilteredLessons[] }> {
  const { brand, pool, library } = context;
  const workspace_id = brand.id;
  const person_id = learningTargetOf(brand);
  // With nobody to ask, no lesson is marked, so they all remain for a later day.
  if (person_id === undefined) return { cards: [], filtered: [] };
  const { cards, filtered } = dailyProposals({
    lessons: pool.list({ workspace_id }),
    rejectedKeys: pool.rejectedKeys(workspace_id),
    // Resolved as the target person sees the skill; one that does not resolve counts as having no
    // sections.
    sectionsOf: (skill) => library.registry.resolve(skill, { workspace_id, person_id })?.sections ?? [],
    isPolicyTarget: (skill, section_id) => library.lessons.isPolicyTarget(skill, section_id),
    sourceTitle: (card_id) => brand.cards.get(card_id)?.title,
    // The person who decided the source card settles whose correction it is. When that card is
    // gone or has no decision, it is theirs if the lesson comes from one of their assignments,
    // past ones included.
    isOwnCorrection({ assignment_id }, { approval_item_id: card_id }) {
      const decider = card_id === undefined ? undefined : brand.cards.get(card_id)?.decision?.by;
      return decider === undefined ? assignmentsOf(brand, person_id).includes(assignment_id) : decider === person_id;
    },
  });
  // A rule that is already in force needs no second card, so its repeats are settled in the pool
  // here.
  for (const { reason, lessons } of filtered) if (reason === "already_accepted") acceptRepeats(pool, lessons, now);

  const raised: string[] = [];
  for (const card of cards) raised.push(...(await raiseLessonCard(context, person_id, card)));
  return { cards: raised, filtered };
}

/** After a crash between the card and the marks, the next day's card is a new version of this one. */
async function raiseLessonCard({ brand, pool }: LearningContext, target: string, { proposal, ...card }: LessonCard) {
  const { skill, heading, semantic_key, proposed_text: text } = proposal;
  const dedupe_key = `${brand.id}:${LESSON_CARD}:${semantic_key}`;
  const content = { ...card, kind: LESSON_CARD, payload: proposal, dedupe_key, skill, heading, text };
  const { id, state } = await raiseCard(brand, target, content);
  // The precheck refuses a text with a secret in it, and would do so every day.
  const isBlocked = state === "blocked";
  // The marks follow the card, so a failure to raise it leaves the lessons as they were. Those of
  // a blocked card are refuted, and its id is not among the cards returned.
  for (const lesson of pool.getMany(proposal.lessons)) pool.mark(lesson.id, isBlocked ? "refuted" : "proposed");
  return isBlocked ? [] : [id];
}

/** Acts once for each change of the card's standing. Deferring is none. */
export function followLessonCard(context: LearningContext, card: ApprovalItem): void {
  const { brand, pool } = context;
  const standing = standingOf(card);
  // A card with no noted outcome counts as open, so a fresh or deferred card stops here. After a
  // noted "accept", a second call with the card still approved stops here too, but one that is
  // open again goes on and is released.
  if (standing === (pool.store.outcomeOf(brand.id, card.id) ?? "open")) return;
  const { decision } = card;
  // The standing is noted only after its effect. If applying throws, the note is not reached, and
  // the next call for this card tries again.
  pool.store.transaction(() => {
    if (decision && (standing === "accept" || standing === "reject")) apply(context, card, decision, standing);
    else release(context, proposalOf(card), standing === "open" ? "proposed" : "ignored");
    pool.store.noteOutcome(brand.id, card.id, standing);
  });
}

export function proposalOf({ payload }: ApprovalItem): LessonProposal {
  // The cast checks nothing: it relies on the card being a lesson card, whose payload was the
  // proposal when it was raised.
  return payload as LessonProposal;
}

function standingOf(card: ApprovalItem): Standing {
  if (isApprovedApproval(card)) return "accept";
  if (card.state === "rejected") return "reject";
  return UNDECIDED_STATES.includes(card.state) ? "open" : "lapsed";
}

function apply(
  { brand, pool, library }: LearningContext,
  card: ApprovalItem,
  { by, at, selected_option_id }: ApprovalDecision,
  action: "accept" | "reject",
): void {
  const proposal = proposalOf(card);
  const edited = editedTextOf(card);
  // An edit that left the text alone must not overrule the wording that was picked.
  const edited_text = edited === proposal.proposed_text ? undefined : edited;
  const decision = { workspace_id: brand.id, proposal, action, by, at, selected_option_id, edited_text };
  const outcome = applyLessonDecision(decision, { registry: library.registry, pool });
  // Just the skill, the status and a count: the lesson's words stay out of the event.
  const told = { skill: proposal.skill, status: outcome.status, ops: outcome.ops.length };
  if (outcome.status === "applied") {
    announce(brand, "skill.overlay.changed", { ...told, version: outcome.skill_version }, card);
  } else announce(brand, "lesson.ignored", { ...told, blacklisted: outcome.blacklisted }, card);
}

/** Nobody has said no any more. An ignored lesson comes back when it is seen again. */
function release({ brand, pool }: LearningContext, proposal: LessonProposal, status: "proposed" | "ignored"): void {
  liftRejection(brand.id, proposal, pool);
  // A lesson may have been refuted while its card was open, as the nightly sweep does before it
  // expires the card. Marking it again would bring it back.
  const standing = pool.getMany(proposal.lessons).filter((lesson) => lesson.status !== "refuted");
  for (const { id } of standing) pool.mark(id, status);
}
