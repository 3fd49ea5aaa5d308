/*
 * Serves a position's home page: its summary, blocks, queries, number tiles and data map.
 * `deskRoute` resolves the caller and the path's `:id`, and the handlers add what else the port
 * needs, such as a range or a block's id. Unlike the work routes, these share one port, passed in
 * at construction, so the caller goes along with each call. Choosing tiles is the only write.
 */
import { z } from "zod";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import { assignmentOf, param } from "../../gateway/request-context.ts";
import type { Route } from "../../gateway/route.ts";
import { deskRoute, RANGE_PARAM, rangeOf } from "./desk-requests.ts";
import type { WorkstationPort } from "./workstation-port.ts";

const TileSelectionBody = z.object({ tile_ids: z.array(z.string().max(200)) });

export function dashboardRoutes(port: WorkstationPort): Route[] {
  // `RANGE_PARAM` declares the parameter and `rangeOf` reads it, so a route that depends on a
  // range needs both. With no `range` in the query, `rangeOf` gives `last_7d`.
  return [
    deskRoute(
      {
        method: "get",
        path: "/v1/positions/:id/summary",
        operationId: "getPositionSummary",
        summary: "岗位首页：几张卡在等，看得到哪些数据",
        params: [RANGE_PARAM],
        returns: "{ position, range, counts, sections }",
      },
      ({ caller, id, context }) => port.summary(caller, id, rangeOf(context)),
    ),
    deskRoute(
      {
        method: "get",
        path: "/v1/positions/:id/view",
        operationId: "getPositionView",
        summary: "岗位看得到的积木，按数据源分区",
        returns: "{ position, sections }",
      },
      ({ caller, id }) => port.view(caller, id),
    ),
    deskRoute(
      {
        method: "get",
        path: "/v1/positions/:id/blocks/:block_id",
        operationId: "getPositionBlock",
        summary: "算一块积木",
        params: [RANGE_PARAM],
        returns: "{ block, range, status, payload? }",
      },
      ({ caller, id, context }) => port.block(caller, id, param(context, "block_id"), rangeOf(context)),
    ),
    deskRoute(
      {
        method: "get",
        path: "/v1/positions/:id/queries/:name",
        operationId: "runPositionQuery",
        summary: "跑一个查询",
        params: [RANGE_PARAM],
        returns: "{ status, source, data? }",
      },
      ({ caller, id, context }) => port.query(caller, id, param(context, "name"), rangeOf(context)),
    ),
    deskRoute(
      {
        method: "get",
        path: "/v1/positions/:id/tiles",
        operationId: "getPositionTiles",
        summary: "岗位首页的数字块，和还能选哪些",
        params: [RANGE_PARAM],
        returns: "{ selection, tiles, available, max }",
      },
      ({ caller, id, context }) => port.tiles(caller, id, rangeOf(context)),
    ),
    deskRoute(
      {
        method: "put",
        path: "/v1/positions/:id/tiles",
        operationId: "selectPositionTiles",
        summary: "选岗位首页的数字块",
        body: TileSelectionBody,
        returns: "{ selection }",
      },
      async ({ caller, id, context }) => {
        // `deskRoute` doesn't refuse a run's token; it only marks the caller with `is_runtime`. A
        // write therefore has to refuse it here, before the body is read and the selection
        // changes.
        refuseRuntimeToken(context);
        // The body is read by hand because `deskRoute`, unlike `workRoute`, hands its handler no
        // checked input; declaring `body` above doesn't give the handler the parsed value.
        return { selection: await port.selectTiles(caller, id, (await body(context, TileSelectionBody)).tile_ids) };
      },
    ),
    deskRoute(
      {
        method: "get",
        path: "/v1/positions/:id/ontology",
        operationId: "getPositionOntology",
        summary: "这条岗位的数据地图：能查什么对象（真源 / 新鲜度 / 范围）、能做什么动作",
        authz: { domain: "policy", op: "read", range: "workspace", sensitivity: "internal" },
        // True when the path names the caller's own assignment: someone on assignment "a1" gets
        // true for `/v1/positions/a1/ontology` and false for `/v1/positions/a2/ontology`. The
        // `authz` above replaces the `READ_OWN_CARDS` default, since `deskRoute` spreads the
        // declaration after it.
        authzBypass: (context) => param(context, "id") === assignmentOf(context).id,
        returns: "TailoredOntology",
      },
      ({ caller, id }) => port.dataMap(caller, id),
    ),
  ];
}
