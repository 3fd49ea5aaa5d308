import type { Actor } from "@plenvaro/contracts";
import type { GatewayDeps } from "../../gateway/gateway-deps.ts";
import { liveAssignmentsOf } from "../../gateway/request-context.ts";
import type { AuthzRequirement } from "../../gateway/route.ts";

// Each test is of the person: any of their live assignments in the brand will do, whichever they act for.

type Roles = Pick<GatewayDeps, "roles">;

/** To stage what goes out on the brand's own boards and accounts. */
const OWN_STAGE: AuthzRequirement = { domain: "social", op: "write", range: "workspace", sensitivity: "internal" };
const KNOWLEDGE_STAGE: AuthzRequirement = { ...OWN_STAGE, domain: "knowledge" };
const SOCIAL_DOORBELL_DOMAINS = ["social"];

export function personHoldsOwnStage(deps: Roles, person: Actor): boolean {
  return personHolds(deps, person, OWN_STAGE);
}

export function personHoldsKnowledgeStage(deps: Roles, person: Actor): boolean {
  return personHolds(deps, person, KNOWLEDGE_STAGE);
}

export function personHoldsSocialDoorbell(deps: Roles, person: Actor, op: string): boolean {
  return SOCIAL_DOORBELL_DOMAINS.some((domain) =>
    personHolds(deps, person, { domain, op, range: "assigned", sensitivity: "internal" }),
  );
}

function personHolds({ roles }: Roles, person: Actor, { domain, op, ...request }: AuthzRequirement): boolean {
  return liveAssignmentsOf(roles, person).some(({ id }) => roles.can(id, domain, op, request));
}
