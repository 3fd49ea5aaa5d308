import type { ApprovalItem, ApprovalOption } from "@plenvaro/contracts";
import { baseRoleId } from "@plenvaro/contracts/team";
import { MEMBER_ROLE_ID } from "@plenvaro/roles";
import type { Handoff, HandoffItem, HandoffRef } from "@plenvaro/work";
import type { DeskContext } from "../desk-context.ts";
import { waitingCards } from "../own-cards.ts";

/** A position into which the receiver can take the work. Its `id` is one of their assignments there. */
export interface PositionOption extends ApprovalOption {
  role_id: string;
  position_template_id?: string;
}

export interface Takeover {
  option: PositionOption | undefined;
  /** The cards that were to go along when the work was offered. */
  takes?: readonly string[];
  dispatched?: boolean;
}

/** One for each position of the receiver. The duty in which the work lies comes first, then its position. */
export function optionsFor(desk: DeskContext, ref: HandoffRef, receiver: string): PositionOption[] {
  const { chart } = desk;
  const place = placeOf(desk, ref);
  const rank = ({ role_id, position_template_id }: PositionOption): number => {
    if (role_id === MEMBER_ROLE_ID) return 3;
    if (place.role_id !== undefined && baseRoleId(role_id) === baseRoleId(place.role_id)) return 0;
    return position_template_id !== undefined && position_template_id === place.position_template_id ? 1 : 2;
  };
  const held = chart.activeAssignments(receiver).map((assignment): PositionOption => {
    const { id, role_id } = assignment;
    const position = chart.positionOfAssignment(assignment);
    const label = (position ?? chart.roleOf(role_id))?.name.zh ?? role_id;
    return { id, label, role_id, ...(position && { position_template_id: position.id }) };
  });
  held.sort((a, b) => rank(a) - rank(b));
  // Plain membership is a place for work only where there is no other.
  const duties = held.filter(({ role_id }) => role_id !== MEMBER_ROLE_ID);
  const byPosition = Map.groupBy(duties.length > 0 ? duties : held, (one) => one.position_template_id ?? one.role_id);
  return [...byPosition.values()].flatMap((options) => options.slice(0, 1));
}

/**
 * The cards that go along with the work. A card that lies with the offerer as owner or supervisor stays, and so does
 * one of a duty that the receiver doesn't hold: a handoff gives nobody a right to decide.
 */
export function cardsToTake(
  { brand, work, chart }: DeskContext,
  ref: HandoffRef,
  { from, to }: Handoff,
): ApprovalItem[] {
  const isAboutIt = ({ id, subject }: ApprovalItem) =>
    ref.kind === "matter"
      ? subject.matter_id === ref.id
      : subject.todo_id === ref.id || work.requireTodo(ref.id).cards.includes(id);
  const duties = new Set(chart.activeAssignments(to).map(({ role_id }) => baseRoleId(role_id)));
  return waitingCards(brand, from)
    .filter(isAboutIt)
    .filter(
      ({ routing, role_id }) =>
        routing.recipients.some(({ person, via }) => person === from && via === "role_holder") &&
        role_id !== undefined &&
        duties.has(baseRoleId(role_id)),
    );
}

/** Moves the work to the receiver of its pending handoff. Its cards follow in `moveCards`. */
export function takeOver(desk: DeskContext, item: HandoffItem, takeover: Takeover): void {
  const { work, chart } = desk;
  const { ref, handoff } = item;
  const { option, takes, dispatched } = takeover;
  const cards = cardsToTake(desk, ref, handoff).filter(({ id }) => takes?.includes(id) ?? true);
  work.acceptHandoff(ref, {
    person: handoff.to,
    label: chart.personName,
    position_id: option?.id,
    role_id: option?.role_id,
    position_template_id: option?.position_template_id,
    card_ids: cards.map(({ id }) => id),
    dispatched,
  });
}

/** A move that is made again after a crash finds the card with its receiver already, and changes nothing. */
export async function moveCards({ brand, work, chart }: DeskContext): Promise<void> {
  const { cardMoves } = work.store;
  for (const { id, card_id, from, to } of cardMoves.pending(brand.id)) {
    const move = { from, to, via: "role_holder", reason: "跟着交接的事一起过来" } as const;
    if (brand.cards.get(card_id) && chart.memberIds().includes(to)) await brand.cards.reroute(card_id, move);
    cardMoves.finish(id);
  }
}

function placeOf({ brand, work, chart }: DeskContext, { kind, id }: HandoffRef): Partial<PositionOption> {
  const { position_id } = kind === "matter" ? work.requireMatter(id) : work.requireTodo(id);
  const assignment = position_id === undefined ? undefined : brand.server.roles.assignments.get(position_id);
  if (!assignment) return {};
  return { role_id: assignment.role_id, position_template_id: chart.positionOfAssignment(assignment)?.id };
}
