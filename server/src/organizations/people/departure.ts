import { ApiError, type Departure } from "@plenvaro/api";
import type { OrganizationMode } from "../directory/modes.ts";
import type { Acting } from "../org-context.ts";
import { organizationOfBrand } from "../directory/standing.ts";
import { retireCard } from "../org-cards.ts";
import { rerouteLeaverCards } from "./leaver-cards.ts";
import { handOverMatters, returnTodos, withdrawHandoffs } from "./leaver-work.ts";
import type { PeopleContext } from "./people-context.ts";

export interface DepartureOperations {
  /** Refuses what `removeMemberAs` and `offboard` would, for whoever has to know before their first step. */
  assertMayGo(person_id: string): void;
  /**
   * Ends a membership before its first wait. The person's todos go back to the claim pool, and their open matters to
   * the initiator.
   */
  removeMemberAs(by: Acting, person_id: string, mode: OrganizationMode): Promise<Departure>;
  /** Those that the person made or was sent. */
  revokeInvitationsOf(person_id: string): void;
  /** Gives how many connections it removed, and never fails. */
  disconnectPersonal(person_id: string): Promise<number>;
  /** Gives how many cards it moved. */
  rerouteLeaverCards(person_id: string): Promise<number>;
}

export function departureOperations(context: PeopleContext): DepartureOperations {
  const { brand } = context;
  return {
    assertMayGo: (person_id) => assertMayGo(context, person_id),
    revokeInvitationsOf: (person_id) => revokeInvitationsOf(context, person_id),
    disconnectPersonal: (person_id) => disconnectPersonal(context, person_id),
    rerouteLeaverCards: (person_id) => rerouteLeaverCards(context, person_id),

    async removeMemberAs(by, person_id, mode) {
      assertMayGo(context, person_id);
      const cards = withdrawHandoffs(context, person_id);
      handOverMatters(context, by, person_id, brand.server.identity.requireWorkspace(brand.id).owner_id);
      const returned = returnTodos(context, person_id);
      const revoked_assignments = endMembership(context, by, person_id, { mode });
      await settleCards(context, by, person_id, cards);
      return { revoked_assignments, returned };
    },
  };
}

export function assertMayGo({ brand, org }: PeopleContext, person_id: string): void {
  const { identity } = brand.server;
  if (!identity.activeMembership(brand.id, person_id)) {
    throw new ApiError("not_found", `工作区里没有这个人：${person_id}`);
  }
  org.assertNotLastOwner(person_id);
  if (identity.requireWorkspace(brand.id).owner_id === person_id) {
    throw new ApiError("conflict", "他是发起人，先把发起人交给同事才能离开");
  }
}

/**
 * Takes away every way in, without waiting in between, and gives the number of revoked assignments. The membership
 * ends last: after a crash the person is still listed, and can be removed again.
 */
export function endMembership(
  context: PeopleContext,
  by: Acting,
  person_id: string,
  { mode, handover_to }: { mode: OrganizationMode; handover_to?: string },
): number {
  const { brand, org } = context;
  const revoked_assignments = org.revokeAll(by, person_id, { ...(handover_to && { handover_to }) }).length;
  for (const { id, supervisor_person_id } of org.positions()) {
    if (supervisor_person_id === person_id) org.setPositionSupervisor(by, id, { person_id: null, reason: "left" });
  }
  brand.server.identity.transaction(() => {
    revokeInvitationsOf(context, person_id);
    leaveBrand(context, person_id);
  });
  brand.events.append({
    type: "membership.removed",
    actor: { kind: "person", id: by.person_id },
    subject: { type: "person", id: person_id },
    payload: { person_id, mode, revoked_assignments, ...(handover_to && { handover_to }) },
  });
  return revoked_assignments;
}

/** A leaver knows the links that they made and those that they were sent, and either would let them in again. */
function revokeInvitationsOf({ brand }: PeopleContext, person_id: string): void {
  const { identity } = brand.server;
  for (const { id, invited_by, email, used } of identity.listInvitations(brand.id)) {
    if (used || (invited_by !== person_id && identity.personByEmail(email)?.id !== person_id)) continue;
    identity.revokeInvitation(brand.id, id);
  }
}

/** With their last brand, a person leaves the company. */
function leaveBrand({ brand }: PeopleContext, person_id: string): void {
  const { identity } = brand.server;
  identity.leaveWorkspace(brand.id, person_id);
  const company = organizationOfBrand(identity, brand.id);
  if (!company || company.owner_id === person_id) return;
  if (identity.workspacesOf(person_id).some(({ org_id }) => org_id === company.id)) return;
  identity.removeOrganizationMember(company.id, person_id);
}

/** Closes the cards of handoffs that were withdrawn, and moves those that waited for the leaver as a supervisor. */
export async function settleCards(
  context: PeopleContext,
  by: Acting,
  person_id: string,
  handoffCards: readonly string[],
): Promise<void> {
  await Promise.all(handoffCards.map((card_id) => retireCard(context.brand, card_id, by.person_id)));
  await rerouteLeaverCards(context, person_id);
}

/** The person has gone either way, so a failure is reported and counts as none. */
async function disconnectPersonal({ brand, slots }: PeopleContext, person_id: string): Promise<number> {
  try {
    return (await slots.connections?.disconnectPersonal(brand.id, person_id)) ?? 0;
  } catch (error) {
    brand.server.report("disconnecting a leaver's personal connections", error);
    return 0;
  }
}
