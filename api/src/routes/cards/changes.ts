/*
 * Turns three kinds of HTTP request into calls on a port for staged changes: reading the list,
 * cancelling one change, and recording how a change of unclear outcome ended. cardRoutes resolves
 * the port for the requesting actor on each request and wraps what the handler returns, so the
 * handlers only pass on the caller, the path's id and the parsed input. The two routes that write
 * are declared human-only; the list is not. No state is kept between requests.
 */
import type { Actor, ChangeRecord, ChangeStatus } from "@plenvaro/contracts";
import { z } from "zod";
import { queryChoice } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import {
  cardRoutes,
  PAGE_PARAMS,
  pageQueryOf,
  queryParam,
  type CardCaller,
  type Page,
  type PageQuery,
} from "./card-requests.ts";

/** The staged changes of one brand. It checks the caller's rights. */
export interface ChangesPort {
  list(caller: CardCaller, query: PageQuery & { status?: ChangeStatus }): Page<ChangeRecord>;
  cancel(caller: CardCaller, id: string): Promise<ChangeRecord>;
  reconcile(caller: CardCaller, id: string, outcome: z.infer<typeof ReconcileBody>): Promise<ChangeRecord>;
}

/**
 * The type lets only known statuses in, but doesn't demand that all of them are here. A status
 * added to ChangeStatus has to be added by hand before the filter and the parameter's description
 * know it.
 */
const STATUSES: readonly ChangeStatus[] = [
  "staged",
  "approved",
  "auto_approved",
  "applying",
  "applied",
  "failed",
  "unknown",
  "withdrawn",
  "expired",
  "superseded",
];

/**
 * Only status is required. An outcome_ref needs both its type and its id: with one of them alone
 * the body fails to parse.
 */
const ReconcileBody = z.object({
  status: z.enum(["applied", "not_applied"]),
  execution_id: z.string().max(500).optional(),
  outcome_ref: z.object({ type: z.string().max(100), id: z.string().max(500) }).optional(),
  message: z.string().max(2_000).optional(),
});

const HUMAN_ONLY = "改动只能由本人处理";

export function changeRoutes(portOf: (actor: Actor) => Promise<ChangesPort>): Route[] {
  const route = cardRoutes("changes", portOf);
  return [
    route(
      {
        method: "get",
        path: "/v1/changes",
        operationId: "listChanges",
        summary: "我能看的改动，最近的在前",
        params: [queryParam("status", STATUSES.join("、")), ...PAGE_PARAMS],
        returns: "{ items, next_cursor? }",
      },
      ({ port, caller, context }) =>
        port.list(caller, { ...pageQueryOf(context), status: queryChoice(context, "status", STATUSES) }),
    ),
    route(
      {
        method: "post",
        path: "/v1/changes/:id/cancel",
        operationId: "cancelChange",
        summary: "在取消窗口里取消已批准的改动",
        returns: "ChangeRecord",
        humanOnly: HUMAN_ONLY,
      },
      ({ port, caller, id }) => port.cancel(caller, id),
    ),
    route(
      {
        method: "post",
        path: "/v1/changes/:id/reconcile",
        operationId: "reconcileChange",
        summary: "核对之后，记下结果不明的改动做成没有",
        body: ReconcileBody,
        returns: "ChangeRecord",
        humanOnly: HUMAN_ONLY,
      },
      async ({ port, caller, id, context }) => port.reconcile(caller, id, await body(context, ReconcileBody)),
    ),
  ];
}
