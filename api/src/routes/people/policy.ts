/*
 * Serves the workspace's policy and the proposals to change it. An owner posts a partial policy,
 * the schemas here check its shape, and the port answers with a proposal that waits on a card.
 * Approval happens on the card and not through these routes, so the proposal list shows what
 * became of each one. Undoing skips the card and takes effect at once.
 */
import type { Actor } from "@plenvaro/contracts";
import type { WorkspacePolicy } from "@plenvaro/contracts/team";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, orgRouteKinds } from "../org/org-requests.ts";

export interface PolicyPort {
  policy(): PolicyView;
  /** Newest first. */
  policyProposals(): PolicyProposalView[];
  /** Nothing changes until the card is approved. */
  proposePolicyChange(actor: Actor, input: PolicyChange): Promise<PolicyProposalView>;
  /** Restores the policy from before an applied proposal, unless it has been changed again since. */
  undoPolicyChange(actor: Actor, id: string): PolicyProposalView;
}

/**
 * Required makes each section present when the policy is read, while `after` in a proposal keeps
 * the optional ones optional.
 */
export type PolicyView = Required<WorkspacePolicy>;

export interface PolicyProposalView {
  /** Also that of its card. */
  id: string;
  /**
   * A proposal leaves "pending" for "applied" or "rejected". "undone" follows "applied", since
   * only an applied change can be undone.
   */
  status: "pending" | "applied" | "rejected" | "undone";
  proposed_by: string;
  created_at: string;
  after: WorkspacePolicy;
}

const scalar = z.union([z.number(), z.boolean(), z.string().max(300)]);
/**
 * A cap is one value or a flat list of up to 500, so 5 and ["a", "b"] both parse, while a nested
 * object fails.
 */
const caps = z.record(idText, z.union([scalar, z.array(scalar).max(500)]));
const count = z.int().min(0);

/**
 * exactOptional accepts a missing key but not one set to undefined, and keeps undefined out of the
 * inferred type. In `window`, { max_count: 0, days: 7 } passes, while { max_count: 3, days: 0 }
 * fails because days tightens the shared minimum to 1.
 */
const mandate = z.object({
  caps: caps.exactOptional(),
  per_change_limits: z
    .object({ max_items: count.exactOptional(), no_repeat_target_field: z.boolean().exactOptional() })
    .exactOptional(),
  window: z.object({ max_count: count, days: count.min(1).exactOptional() }).exactOptional(),
});

/** What is left out stays as it is. What is given is replaced whole. */
export const policyChange = z.object({
  mandates: z.record(idText, mandate).optional(),
  global_caps: caps.optional(),
  separation_of_duties: z.array(idText).max(500).optional(),
});

/**
 * zod drops keys that the schema does not name, so the port sees none beyond these three.
 */
export type PolicyChange = z.infer<typeof policyChange>;

const PROPOSAL = "{ id, status, proposed_by, created_at, after }";

export function policyRoutes(portOf: (actor: Actor) => Promise<PolicyPort>): Route[] {
  const { forMembers, forOwners } = orgRouteKinds(portOf);
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/org/policy",
        operationId: "getPolicy",
        summary: "公司策略层：授权额度、总量上限、谁审谁",
        returns: "{ workspace_id, mandates, global_caps, separation_of_duties }",
      },
      ({ port }) => port.policy(),
    ),
    forOwners(
      {
        method: "get",
        path: "/v1/org/policy/proposals",
        operationId: "listPolicyProposals",
        summary: "改策略层的提议，最新的在前",
        returns: `[${PROPOSAL}]`,
      },
      ({ port }) => port.policyProposals(),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/policy/proposals",
        operationId: "proposePolicyChange",
        summary: "提议改策略层：出一张卡，批了才生效",
        body: policyChange,
        status: 201,
        returns: `${PROPOSAL}；id 也是那张卡的`,
      },
      async ({ port, actor, context }) => port.proposePolicyChange(actor, await body(context, policyChange)),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/policy/proposals/:id/undo",
        operationId: "undoPolicyChange",
        summary: "撤销一条已经生效的改动，回到它之前的策略",
        returns: PROPOSAL,
        humanOnly: "撤销不经过卡片，立刻生效",
      },
      ({ port, actor, path }) => port.undoPolicyChange(actor, path("id")),
    ),
  ];
}
