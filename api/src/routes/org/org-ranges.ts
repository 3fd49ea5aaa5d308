/*
 * Declares the HTTP routes for range groups, product lines, the ranges a position can be given and
 * the duplicate check that comes before a creation. Reads and that check go through forMembers;
 * creating, changing and deleting go through forOwners. The wrappers from orgRouteKinds resolve
 * the actor and the port for each request, so a handler only reads the body or path, calls the
 * port and returns plain data for the wrapper to send. The two creations also pass through
 * guardOrgSimilar between reading the body and calling the port.
 */
import type { Actor } from "@plenvaro/contracts";
import type { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { guardOrgSimilar, type DuplicateCheck } from "./guard-org-similar.ts";
import { orgRouteKinds } from "./org-requests.ts";
import type { ProductLineView, RangeGroupView, RangeOption } from "./org-views.ts";
import {
  duplicateQuery,
  productLineBody,
  productLinePatch,
  rangeGroupBody,
  rangeGroupPatch,
  type NewProductLine,
  type NewRangeGroup,
} from "./range-inputs.ts";

/**
 * Extends DuplicateCheck so that one port object serves both guardOrgSimilar and the check route,
 * which calls checkDuplicate on it. The methods declared here answer synchronously; the wrapper
 * awaits a handler's result either way.
 */
export interface OrgRangesPort extends DuplicateCheck {
  rangeGroupViews(): RangeGroupView[];
  createRangeGroup(actor: Actor, input: NewRangeGroup): RangeGroupView;
  /**
   * The patch has each field optional, so one that is absent arrives as undefined. It is derived
   * from the schema without duplicate_ack, and an acknowledgement sent with a patch is stripped
   * before it gets here.
   */
  updateRangeGroup(actor: Actor, id: string, patch: z.infer<typeof rangeGroupPatch>): RangeGroupView;
  /**
   * Returning nothing is enough: the route wrapper turns undefined into the {} that the
   * declaration promises.
   */
  deleteRangeGroup(actor: Actor, id: string): void;
  productLineViews(): ProductLineView[];
  createProductLine(actor: Actor, input: NewProductLine): ProductLineView;
  /**
   * Only the top level is partial. A rule that is sent must be a whole rule with its platform, and
   * { platform: "manual" } alone arrives with product_ids as [], not as a request to keep the
   * earlier list.
   */
  updateProductLine(actor: Actor, id: string, patch: z.infer<typeof productLinePatch>): ProductLineView;
  deleteProductLine(actor: Actor, id: string): void;
  rangeOptions(): RangeOption[];
}

/**
 * Descriptive text for the declarations. The type checker doesn't tie it to RangeGroupView, so a
 * field added to the view has to be added here by hand.
 */
const GROUP = "{ id, name, members, holders, superseded_by?, created_by?, created_at, updated_at }";
const LINE = "{ id, name, parent, rule, rule_text, holders, superseded_by?, created_by?, created_at, updated_at }";

export function orgRangeRoutes(portOf: (actor: Actor) => Promise<OrgRangesPort>): Route[] {
  const { forMembers, forOwners } = orgRouteKinds(portOf);
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/org/range-groups",
        operationId: "listRangeGroups",
        summary: "范围组：起了名字的一组店铺和账号",
        returns: `[${GROUP}]`,
      },
      ({ port }) => port.rangeGroupViews(),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/range-groups",
        operationId: "createRangeGroup",
        summary: "建一个范围组；已经有相像的，要写明为什么仍新建",
        body: rangeGroupBody,
        status: 201,
        returns: GROUP,
      },
      async ({ port, actor, context }) => {
        // The schema strips unknown keys, so a kind sent by the client can't replace the one set
        // in the next step.
        const input = await body(context, rangeGroupBody);
        // The result isn't used, so the guard can hold back the creation only by throwing, and it
        // has to run before the port is asked to create.
        guardOrgSimilar(port, { kind: "range_group", ...input }, input.duplicate_ack);
        // The input still carries duplicate_ack, so the port receives the stated reason together
        // with the new group.
        return port.createRangeGroup(actor, input);
      },
    ),
    forOwners(
      {
        method: "patch",
        path: "/v1/org/range-groups/:id",
        operationId: "updateRangeGroup",
        summary: "改范围组的名字或成员；挂着它的岗位的范围跟着变",
        body: rangeGroupPatch,
        returns: GROUP,
      },
      async ({ port, actor, context, path }) =>
        port.updateRangeGroup(actor, path("id"), await body(context, rangeGroupPatch)),
    ),
    forOwners(
      {
        method: "delete",
        path: "/v1/org/range-groups/:id",
        operationId: "deleteRangeGroup",
        summary: "删一个范围组；还有岗位挂着的删不了",
        returns: "{}",
      },
      ({ port, actor, path }) => port.deleteRangeGroup(actor, path("id")),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/org/product-lines",
        operationId: "listProductLines",
        summary: "产品线：从店铺、账号或市场里切出的一部分商品",
        returns: `[${LINE}]`,
      },
      ({ port }) => port.productLineViews(),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/product-lines",
        operationId: "createProductLine",
        summary: "建一条产品线；已经有相像的，要写明为什么仍新建",
        body: productLineBody,
        status: 201,
        returns: LINE,
      },
      async ({ port, actor, context }) => {
        const input = await body(context, productLineBody);
        // The spread hands over name, parent and rule, and the acknowledgement goes separately as
        // the third argument. It is undefined when the client sent none.
        guardOrgSimilar(port, { kind: "product_line", ...input }, input.duplicate_ack);
        return port.createProductLine(actor, input);
      },
    ),
    forOwners(
      {
        method: "patch",
        path: "/v1/org/product-lines/:id",
        operationId: "updateProductLine",
        summary: "改产品线的名字、所在范围或判据",
        body: productLinePatch,
        returns: LINE,
      },
      async ({ port, actor, context, path }) =>
        port.updateProductLine(actor, path("id"), await body(context, productLinePatch)),
    ),
    forOwners(
      {
        method: "delete",
        path: "/v1/org/product-lines/:id",
        operationId: "deleteProductLine",
        summary: "删一条产品线；还有岗位挂着的删不了",
        returns: "{}",
      },
      ({ port, actor, path }) => port.deleteProductLine(actor, path("id")),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/org/range-options",
        operationId: "listRangeOptions",
        summary: "给岗位分范围时有哪些可选",
        returns: "[{ kind, id, label }]",
      },
      ({ port }) => port.rangeOptions(),
    ),
    forMembers(
      {
        method: "post",
        path: "/v1/org/duplicates/check",
        operationId: "checkOrgDuplicate",
        summary: "建之前先查：有没有一样或相像的范围组、产品线或店铺。不改任何东西",
        body: duplicateQuery,
        returns: "[{ id, kind, name, verdict, similarity, reasons, holders, created_by?, created_by_name? }]",
      },
      async ({ port, context }) => port.checkDuplicate(await body(context, duplicateQuery)),
    ),
  ];
}
