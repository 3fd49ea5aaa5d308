/*
 * Builds the member operations of one brand: the member list, leaving, removal by somebody else, a
 * preview of a removal, and making a member an owner. Ending a membership is left to the departure
 * operations, and personal connections are cut only once that has succeeded. The brand's mode
 * decides who may leave by themselves and whether a removal cuts connections.
 */
import { ApiError, type Membership, type MembersPort, type MemberView } from "@plenvaro/api";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import { modeOfBrand } from "../directory/modes.ts";
import type { DepartureOperations } from "./departure.ts";
import type { PeopleContext } from "./people-context.ts";

export function memberOperations(context: PeopleContext, departure: DepartureOperations): MembersPort {
  const { brand, org, slots } = context;
  const { identity, report } = brand.server;
  // A function, so that each operation goes by the mode of that moment and not of the time of
  // building.
  const mode = () => modeOfBrand(identity, brand.id);

  // Leaves the key out when nothing was removed, so spreading the result adds no count of zero.
  async function disconnect(person_id: string): Promise<{ disconnected?: number }> {
    const disconnected = await departure.disconnectPersonal(person_id);
    return disconnected > 0 ? { disconnected } : {};
  }

  function viewOf({ person_id, role, joined_at, left_at }: Membership): MemberView {
    const email = identity.getPerson(person_id)?.email ?? "";
    const member = { person_id, name: org.personName(person_id), email, role, joined_at };
    // Somebody who has come back has two memberships, and what they hold now belongs to the later one.
    if (left_at !== undefined) return { ...member, left_at, positions: [], assignments: [] };
    const positions = org.positionsHeldBy(person_id).map(({ id, name }) => ({ id, name: name.zh }));
    return { ...member, positions, assignments: org.assignmentViews({ person_id }) };
  }

  return {
    members: () => identity.members(brand.id).map(viewOf),

    async leave(actor) {
      if (mode() === "company") throw new ApiError("conflict", "公司模式里离开要走离职，找管理员办");
      if (identity.requireWorkspace(brand.id).owner_id === actor.person_id) {
        throw new ApiError("conflict", "你是发起人，先把发起人交给同事再退出");
      }
      const left = await departure.removeMemberAs(actor, actor.person_id, mode());
      return { ...left, ...(await disconnect(actor.person_id)) };
    },

    async removeMember(actor, person_id) {
      // Kept in a variable so that the removal and the choice to disconnect go by the same mode,
      // even if it changes during the await.
      const modeBefore = mode();
      const { revoked_assignments } = await departure.removeMemberAs(actor, person_id, modeBefore);
      return { revoked_assignments, ...(modeBefore === "peers" && (await disconnect(person_id))) };
    },

    async removePreview(person_id) {
      if (mode() !== "peers" || !slots.connections) return { personal_connections: [] };
      try {
        return { personal_connections: await slots.connections.personalConnections(brand.id, person_id) };
      } catch (error) {
        // A failure is reported and then looks to the caller like a person without connections.
        report("listing a member's personal connections", error);
        return { personal_connections: [] };
      }
    },

    // Grants the owner role and revokes nothing, so the actor's own role stays, as `kept_own`
    // records.
    transferOwner(actor, { person_id }) {
      if (!identity.activeMembership(brand.id, person_id)) {
        throw new ApiError("not_found", "这个人还不是本工作区的成员，先邀请他加入");
      }
      const successor = { person_id, person_name: org.personName(person_id) };
      // Somebody who is an owner already gets no second grant and no event, just their existing
      // assignment with `already: true`.
      const held = org.owners().find((owner) => owner.person_id === person_id);
      if (held) return { ...successor, assignment_id: held.id, already: true };
      const [granted] = org.grant({ person_id, granted_by: actor.person_id, roleIds: [OWNER_ROLE_ID] });
      if (!granted) throw new ApiError("conflict", "负责人身份没交出去");
      const assignment_id = granted.id;
      org.emit(actor, "owner.transferred", { from: actor.person_id, to: person_id, assignment_id, kept_own: true });
      return { ...successor, assignment_id, already: false };
    },
  };
}
