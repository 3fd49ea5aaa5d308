import type { DeskPosition } from "@plenvaro/api";
import type { ApprovalItem } from "@plenvaro/contracts";
import { baseRoleId } from "@plenvaro/contracts/team";
import { isWorkspaceBaseRole, OWNER_ROLE_ID } from "@plenvaro/roles";
import { deciderIsLegitimate } from "@plenvaro/txn";
import type { Brand } from "../assembly/brand.ts";
import type { PersonCardFilter } from "../cards/brand-cards.ts";
import { positionsOf } from "./desk-positions.ts";

/**
 * The one of a person's positions at which a card of theirs lies: the one that it was addressed to, else the one that
 * proposed it, else one with its role. Any other lies with what they are in the brand, its owner or a member.
 */
export function homeOf(item: ApprovalItem, held: readonly DeskPosition[]): DeskPosition | undefined {
  const { routing, proposer, role_id } = item;
  return (
    held.find(({ position_id }) => routing.recipients.some(({ assignment_id }) => assignment_id === position_id)) ??
    held.find(({ position_id }) => position_id === proposer.assignment_id) ??
    held.find((position) => role_id !== undefined && baseRoleId(position.role_id) === baseRoleId(role_id)) ??
    held.find((position) => position.role_id === OWNER_ROLE_ID) ??
    held.find((position) => isWorkspaceBaseRole(position.role_id))
  );
}

/**
 * What a position's figures are counted from: the cards that lie at it, and those that it proposed to somebody else.
 * The open ones, and those that ended at `since` or later.
 */
export function recentCardsOf(brand: Brand, position: DeskPosition, since: string): ApprovalItem[] {
  const { person_id, position_id } = position;
  const recentIds = (whose: Omit<PersonCardFilter, "order">): string[] => [
    ...brand.cards.idsOf({ ...whose, order: "queue" }),
    ...brand.cards.idsOf({ ...whose, order: "ended", since_ms: Date.parse(since) }),
  ];
  const colleagues = brand.server.identity.members(brand.id).filter((member) => member.person_id !== person_id);
  const ids = new Set([
    ...recentIds({ person_id }),
    ...colleagues.flatMap((colleague) => recentIds({ person_id: colleague.person_id, position_id })),
  ]);
  const held = positionsOf(brand, position);
  return brand.cards
    .getMany([...ids])
    .filter((item) => item.proposer.assignment_id === position_id || homeOf(item, held)?.position_id === position_id);
}

/** The cards that a person can decide now. They are only to be read. */
export type LiveItemsOf = (person_id: string) => ApprovalItem[];

/** Opening the cards is most of a queue's cost, and few of them change from one request to the next. */
export function createLiveItems({ cards, clock }: Brand): LiveItemsOf {
  const readers = new Map<string, ReturnType<typeof cards.rereader>>();
  return (person_id) => {
    const now = Date.parse(clock.now());
    const read = readers.getOrInsertComputed(person_id, () => cards.rereader());
    // Housekeeping closes an expired card only up to a minute later.
    return read(cards.idsOf({ person_id, order: "queue" })).filter(
      (item) =>
        deciderIsLegitimate(item, person_id) && (item.expires_at === undefined || Date.parse(item.expires_at) > now),
    );
  };
}
