import type { ApprovalInput, Routing } from "@plenvaro/contracts";
import { createScopeManagerRouter, isDutyOf } from "@plenvaro/roles";
import type { Server } from "../../../assembly/server.ts";
import type { CardRouter } from "../../../cards/approval-directory.ts";
import { organizations } from "../../feature.ts";
import { namesNobody, peersRouting } from "./peers-routing.ts";

/** Whom a new card goes to, where that depends on the company's mode and on who supervises or holds what. */
export function createCardRouter(server: Server): CardRouter {
  const { identity, roles } = server;
  const shared = server.shared(organizations);
  const modeOf = (workspace_id: string) => shared.modeOfSync(workspace_id);
  const members = (workspace_id: string) => shared.chartOf(workspace_id).memberIds();

  function holdersOf(workspace_id: string, role: string): string[] {
    const chart = shared.chartOf(workspace_id);
    const holds = (person_id: string) =>
      chart.activeAssignments(person_id).some((held) => isDutyOf(held.role_id, { role }));
    return chart.memberIds().filter(holds);
  }

  function scopeManagerRouterOf(workspace_id: string) {
    const chart = shared.chartOf(workspace_id);
    return createScopeManagerRouter({
      mode: modeOf,
      positions: () => chart.positions(),
      assignments: (person_id) => chart.activeAssignments(person_id),
      activeMembers: members,
      owner: () => identity.getWorkspace(workspace_id)?.owner_id,
      personName: (person_id) => identity.getPerson(person_id)?.name,
    });
  }

  /** An agent proposes for whoever holds its assignment. A card without a role has no supervisor to look for. */
  async function toScopeManager({ workspace_id, routing, proposer, ...card }: ApprovalInput): Promise<Routing> {
    if (routing.rule !== "scope_manager" || !namesNobody(routing)) return routing;
    const assignment = proposer.assignment_id === undefined ? undefined : roles.assignments.get(proposer.assignment_id);
    const role_id = card.role_id ?? assignment?.role_id;
    if (role_id === undefined) return routing;
    const asker = proposer.kind === "person" ? proposer.id : (assignment?.person_id ?? proposer.id);
    const query = { workspace_id, role_id, proposer: asker };
    const { person, via, reason, route } = await scopeManagerRouterOf(workspace_id)(query);
    if (route.reason !== "own") return { ...routing, recipients: [{ person, via, reason }] };
    if (!identity.activeMembership(workspace_id, person)) return routing;
    // Nobody else gets the card, so its proposer must be able to approve it.
    return { ...routing, recipients: [{ person, via }], separation_of_duties: false };
  }

  const amongPeers = peersRouting({ modeOf, holdersOf, members });
  return {
    approvalFlow: (workspace_id) => modeOf(workspace_id) === "company",
    routingOf: async (input) => amongPeers({ ...input, routing: await toScopeManager(input) }),
  };
}
