import type { ApprovalInput, Routing } from "@plenvaro/contracts";
import type { OrganizationMode } from "../../directory/modes.ts";

export interface PeersRoutingOptions {
  modeOf(workspace_id: string): OrganizationMode;
  holdersOf(workspace_id: string, role_id: string): string[];
  members(workspace_id: string): string[];
}

/** The roles that make somebody an owner or a member. They say nothing of who does the work. */
const COMMON_ROLES = "common.";

export function namesNobody({ recipients, explicit }: Routing): boolean {
  return recipients.length === 0 && explicit === undefined;
}

/**
 * Among peers, a card that nobody in particular owns goes to all who hold its role, else to all members. The first
 * of them to decide settles it, and there is nobody above them to escalate to.
 */
export function peersRouting(options: PeersRoutingOptions): (card: ApprovalInput) => Routing {
  return ({ workspace_id, role_id, routing }) => {
    const isOwnerless = routing.rule === "owner" || namesNobody(routing);
    if (!isOwnerless || options.modeOf(workspace_id) !== "peers") return routing;
    const isDuty = role_id !== undefined && !role_id.startsWith(COMMON_ROLES);
    const holders = isDuty ? options.holdersOf(workspace_id, role_id) : [];
    const people = [...new Set(holders.length > 0 ? holders : options.members(workspace_id))].toSorted();
    if (people.length === 0) return routing;
    return {
      ...routing,
      rule: "role_holder",
      recipients: people.map((person) => ({ person, via: "role_holder" })),
      escalation: { ...routing.escalation, chain: [] },
    };
  };
}
