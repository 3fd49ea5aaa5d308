/*
 * Gives people roles or whole positions, changes or revokes what they hold, and raises or lowers
 * how far single actions run by themselves. Changes are for owners. Members can read too, but two
 * handlers narrow that: listing falls back to the actor's own assignments, and the automation view
 * first checks that the assignment is theirs. The schemas here both check the bodies and supply
 * the port's input types.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, orgRouteKinds, rangesBody } from "./org-requests.ts";
import type { AssignmentView, AutomationView } from "./org-views.ts";

export interface OrgAssignmentsPort {
  /**
   * Without a person_id the filter is open, which is how an owner lists the whole brand. A handler
   * serving anyone else must therefore fill it in.
   */
  assignmentViews(filter: { person_id?: string }): AssignmentView[];
  /**
   * Returns a list because one request for a position can create several assignments, one for each
   * duty.
   */
  assign(actor: Actor, input: AssignInput): AssignmentView[];
  /**
   * These signatures use schemas declared further down. That works because `typeof` in a type is
   * resolved by the compiler and reads nothing at run time.
   */
  updateAssignment(actor: Actor, id: string, patch: z.infer<typeof termsBody>): AssignmentView;
  reconfirmAssignment(actor: Actor, id: string): AssignmentView;
  revokeAssignment(actor: Actor, id: string, input: z.infer<typeof revokeBody>): AssignmentView;
  automationOf(id: string): AutomationView[];
  acceptPromotion(actor: Actor, id: string, action_id: string): AutomationView;
  demote(actor: Actor, id: string, action_id: string, reason: string): AutomationView;
}

/**
 * All terms are optional, so {} is a valid patch. An override without caps is completed by the
 * default: { "a": {} } becomes { "a": { caps: {} } }.
 */
const termsBody = z.object({
  ranges: rangesBody.optional(),
  range_groups: z.array(idText).max(100).optional(),
  mandate_overrides: z.record(idText, z.object({ caps: z.record(idText, z.json()).default({}) })).optional(),
});
/**
 * The options are tried in order. A body with role_id fits the first, with or without a position;
 * one with only a position fits the second. There z.never().optional() means the key must be
 * absent, so a position with mandate_overrides fits neither and is refused as a whole.
 */
const assignBody = z.union([
  termsBody.extend({ person_id: idText, role_id: idText, position_id: idText.optional() }),
  // Overrides are of one role's actions. Left to be dropped in silence, they would grant more than was meant.
  termsBody.extend({
    person_id: idText,
    position_id: idText,
    include: z.array(idText).max(100).optional(),
    role_id: z.never().optional(),
    mandate_overrides: z.never().optional(),
  }),
]);
/**
 * Handing over is optional, but the body is still an object: {} revokes without a successor.
 */
const revokeBody = z.object({ handover_to: idText.optional() });
/**
 * Trimmed before min(1), so a reason of spaces alone is refused.
 */
const demoteBody = z.object({ reason: z.string().trim().min(1).max(500) });

/** One role, or a position's default duties and those that are included. */
export type AssignInput = z.infer<typeof assignBody>;

const ASSIGNMENT = "{ id, person_id, person_name, role_id, role_name, position_id?, ranges, range_groups?, … }";
const AUTOMATION = "{ action_id, risk_class, mandate, level, ceiling, adoption, suggestion? }";

/**
 * When listing, the `person_id` query counts for an owner only. For anyone else it is ignored and
 * replaced by the actor's own id, so asking for another person gives one's own list and no error.
 */
export function orgAssignmentRoutes(portOf: (actor: Actor) => Promise<OrgAssignmentsPort>): Route[] {
  const { forMembers, forOwners } = orgRouteKinds(portOf);
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/org/assignments",
        operationId: "listOrgAssignments",
        summary: "还在生效的分配：所有者看全品牌的，别人只看自己的",
        query: { person_id: "只看这个人的（所有者用）" },
        returns: `[${ASSIGNMENT}]`,
      },
      ({ port, actor, context, isOwner }) =>
        port.assignmentViews({ person_id: isOwner() ? queryText(context, "person_id") : actor.person_id }),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/assignments",
        operationId: "assign",
        summary: "给一位成员一条职责，或一个岗位的默认职责",
        body: assignBody,
        status: 201,
        returns: `[${ASSIGNMENT}]`,
      },
      async ({ port, actor, context }) => port.assign(actor, await body(context, assignBody)),
    ),
    forOwners(
      {
        method: "patch",
        path: "/v1/org/assignments/:id",
        operationId: "updateAssignment",
        summary: "改一条分配的范围，或收紧它的额度",
        body: termsBody,
        returns: ASSIGNMENT,
      },
      async ({ port, actor, context, path }) =>
        port.updateAssignment(actor, path("id"), await body(context, termsBody)),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/assignments/:id/reconfirm",
        operationId: "reconfirmAssignment",
        summary: "职责升了版本，确认这条分配按新版继续",
        returns: ASSIGNMENT,
      },
      ({ port, actor, path }) => port.reconfirmAssignment(actor, path("id")),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/assignments/:id/revoke",
        operationId: "revokeAssignment",
        summary: "撤销一条分配；最后一位负责人的撤不了",
        body: revokeBody,
        returns: ASSIGNMENT,
      },
      async ({ port, actor, context, path }) =>
        port.revokeAssignment(actor, path("id"), await body(context, revokeBody)),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/org/assignments/:id/automation",
        operationId: "getAssignmentAutomation",
        summary: "一条分配的各个动作自动到哪一级、采纳得怎样、够不够升级；本人和所有者能看",
        returns: `[${AUTOMATION}]`,
      },
      ({ port, actor, path, isOwner }) => {
        const id = path("id");
        // Kept as a function so that the actor's assignments are only looked up when isOwner() is
        // false.
        const isOwn = () => port.assignmentViews({ person_id: actor.person_id }).some((held) => held.id === id);
        // Someone else's assignment and one that doesn't exist give the same not_found, so the
        // answer doesn't reveal which ids are in use. This must come before automationOf, which is
        // given no actor and so can't make the check itself.
        if (!isOwner() && !isOwn()) throw new ApiError("not_found", `没有这条分配：${id}`);
        return port.automationOf(id);
      },
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/assignments/:id/automation/:action_id/promote",
        operationId: "acceptPromotion",
        summary: "接受对一个动作的升级建议",
        returns: AUTOMATION,
      },
      ({ port, actor, path }) => port.acceptPromotion(actor, path("id"), path("action_id")),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/assignments/:id/automation/:action_id/demote",
        operationId: "demoteAction",
        summary: "把一个动作降一级",
        body: demoteBody,
        returns: AUTOMATION,
      },
      async ({ port, actor, context, path }) =>
        port.demote(actor, path("id"), path("action_id"), (await body(context, demoteBody)).reason),
    ),
  ];
}
