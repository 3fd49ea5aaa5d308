/*
 * Manages a brand's positions, meaning named sets of duties with an optional supervisor, and lets
 * a role be read or copied into the brand's own. Members can read; creating, changing, copying and
 * deleting go through the owners' route maker. The body schemas grow from one shared set of
 * position fields, and each handler passes the parsed body with the path id to a single port
 * method.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, nameText, orgRouteKinds } from "./org-requests.ts";
import type { PositionView, RoleDetailView } from "./org-views.ts";

/**
 * The reads take no actor while the changes do, so the port knows who made each change.
 */
export interface OrgPositionsPort {
  positionViews(): PositionView[];
  positionView(id: string): PositionView;
  createPosition(actor: Actor, input: z.infer<typeof positionBody>): PositionView;
  /**
   * The one asynchronous method here. The returned view can carry another id than the one passed
   * in, because changing the duties of a built-in position saves a separate copy; callers should
   * go on with the id they get back.
   */
  updatePosition(actor: Actor, id: string, patch: z.infer<typeof patchBody>): Promise<PositionView>;
  deletePosition(actor: Actor, id: string): void;
  setPositionSupervisor(actor: Actor, id: string, input: z.infer<typeof supervisorBody>): PositionView;
  detailOf(role_id: string): RoleDetailView;
  /**
   * `from` is the role to copy, taken from the path. `name` is optional, so the port must manage
   * without one.
   */
  copyRole(actor: Actor, input: { from: string; name?: string }): RoleDetailView;
}

/**
 * Compares the number of distinct ids with the length of the list: for a, b, a the set has 2
 * members against 3 entries, so the list is refused. Without this, one duty could appear twice
 * with different `default` values.
 */
const duties = z
  .array(z.object({ role_id: idText, default: z.boolean().optional() }))
  .max(100)
  .refine((roles) => new Set(roles.map(({ role_id }) => role_id)).size === roles.length, "同一条职责只能列一次");
const positionFields = z.object({
  name: nameText,
  name_en: nameText.optional(),
  icon: nameText.optional(),
  roles: duties,
});
/**
 * The id may be left out. If given, it has 1 to 64 characters and starts with a lowercase letter
 * or digit: "ops_lead-2" passes, "-ops" and "Ops" don't.
 */
const positionBody = positionFields.extend({
  id: z
    .string()
    .regex(/^[a-z0-9][a-z0-9_-]{0,63}$/)
    .optional(),
});
/**
 * Built from positionFields and not from positionBody, so `id` isn't among the fields that can be
 * patched. Each field may be missing, but a `roles` list that is sent must still pass the check
 * for repeated duties.
 */
const patchBody = positionFields.partial();
/**
 * Nullable but not optional: removing the supervisor takes an explicit null, and an empty object
 * is refused, so a forgotten field can't clear it.
 */
const supervisorBody = z.object({ person_id: idText.nullable() });
/**
 * The copy handler spreads this parsed body after `from`. z.object drops keys it doesn't know, so
 * a `from` in the body can't replace the role named in the path.
 */
const copyBody = z.object({ name: nameText.optional() });

const POSITION = "{ id, name, name_en, source, icon?, from_template?, roles, supervisor?, holders }";
/**
 * Written as prose because a role answers with its full document; only the two added fields are
 * named.
 */
const ROLE = "职责文档的全部字段，加 { custom, holders }";

/**
 * Creating and copying declare status 201, since both make something new. Deleting passes on a
 * method that returns nothing, which is why its description shows an empty object.
 */
export function orgPositionRoutes(portOf: (actor: Actor) => Promise<OrgPositionsPort>): Route[] {
  const { forMembers, forOwners } = orgRouteKinds(portOf);
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/org/positions",
        operationId: "listOrgPositions",
        summary: "这个品牌的岗位，各有哪些职责、谁在做、上级是谁",
        returns: `[${POSITION}]`,
      },
      ({ port }) => port.positionViews(),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/org/positions/:id",
        operationId: "getOrgPosition",
        summary: "一个岗位；自带岗位改过职责的，给改出来的那个",
        returns: POSITION,
      },
      ({ port, path }) => port.positionView(path("id")),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/positions",
        operationId: "createOrgPosition",
        summary: "建一个岗位",
        body: positionBody,
        status: 201,
        returns: POSITION,
      },
      async ({ port, actor, context }) => port.createPosition(actor, await body(context, positionBody)),
    ),
    forOwners(
      {
        method: "patch",
        path: "/v1/org/positions/:id",
        operationId: "updateOrgPosition",
        summary: "改岗位的名字、图标或职责；改自带岗位的职责会另存成本品牌的一个，id 随之改变",
        body: patchBody,
        returns: POSITION,
      },
      async ({ port, actor, context, path }) => port.updatePosition(actor, path("id"), await body(context, patchBody)),
    ),
    forOwners(
      {
        method: "delete",
        path: "/v1/org/positions/:id",
        operationId: "deleteOrgPosition",
        summary: "删一个没人在做的岗位",
        returns: "{}",
      },
      ({ port, actor, path }) => port.deletePosition(actor, path("id")),
    ),
    forOwners(
      {
        method: "put",
        path: "/v1/org/positions/:id/supervisor",
        operationId: "setPositionSupervisor",
        summary: "定岗位的上级；person_id 为 null 是取消",
        body: supervisorBody,
        returns: POSITION,
      },
      async ({ port, actor, context, path }) =>
        port.setPositionSupervisor(actor, path("id"), await body(context, supervisorBody)),
    ),
    forMembers(
      { method: "get", path: "/v1/org/roles/:id", operationId: "getOrgRole", summary: "一条职责的全文", returns: ROLE },
      ({ port, path }) => port.detailOf(path("id")),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/roles/:id/copy",
        operationId: "copyRole",
        summary: "把一条职责复制成本品牌自己的",
        body: copyBody,
        status: 201,
        returns: ROLE,
      },
      async ({ port, actor, context, path }) =>
        port.copyRole(actor, { from: path("id"), ...(await body(context, copyBody)) }),
    ),
  ];
}
