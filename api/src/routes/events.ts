/*
 * Serves two GET routes: one reads the event log a page at a time, the other answers plain HTTP on
 * the WebSocket path. The listing gathers its query into one object, passes it with the caller's
 * principal and assignment to readVisibleEvents, and shapes what comes back into a page. It
 * receives two lists, the events to show and the ones scanned, and takes its paging fields from
 * the second. The other handler reads no events and describes the stream's protocol under status
 * 426.
 */
import { readVisibleEvents } from "../events/visible-events.ts";
import { ApiError } from "../gateway/api-error.ts";
import { ok } from "../gateway/envelopes.ts";
import type { GatewayDeps } from "../gateway/gateway-deps.ts";
import { queryLimit, queryList, queryText, queryTime } from "../gateway/query-values.ts";
import { assignmentOf, principalOf } from "../gateway/request-context.ts";
import { route, type Route, type RouteContext } from "../gateway/route.ts";
import { FRAME_KINDS, streamOptionsOf, WS_DEFAULT_PREFIXES, WS_PATH, WS_SUBPROTOCOL } from "../stream/protocol.ts";

/**
 * Both numbers are also printed in the description of the limit parameter, so the API text follows
 * a change here.
 */
const DEFAULT_PAGE = 100;
const LARGEST_PAGE = 1000;

export function eventRoutes(): Route[] {
  return [
    route(
      {
        method: "get",
        path: "/v1/events",
        operationId: "listEvents",
        summary: "事件日志里这个岗位能看的部分，从旧到新",
        tag: "event",
        auth: "bearer",
        assignment: true,
        params: [
          { name: "cursor", in: "query", description: "上一页给的 cursor，或一条事件的 id：只读它之后的" },
          { name: "limit", in: "query", description: `这一页读多少条（默认 ${DEFAULT_PAGE}，最多 ${LARGEST_PAGE}）` },
          { name: "from", in: "query", description: "不早于这个时间" },
          { name: "until", in: "query", description: "不晚于这个时间" },
          { name: "types", in: "query", description: "事件类型，用逗号隔开" },
          { name: "run_id", in: "query", description: "只要这次运行的" },
        ],
        returns: "{ events, cursor?, has_more }",
      },
      listEvents,
    ),
    route(
      {
        method: "get",
        path: WS_PATH,
        operationId: "openEventStream",
        summary: "WebSocket 事件流（摘要推送；鉴权同 REST：会话 cookie 或子协议 bearer）",
        tag: "event",
        auth: "public",
        returns: "426 Upgrade Required（普通 HTTP 打过来时）；升级后是 WebSocket 帧流",
      },
      describeStream,
    ),
  ];
}

/** A page may show nothing and still have a successor: the cursor moves past hidden events too. */
function listEvents(context: RouteContext, deps: GatewayDeps): Response {
  const query = {
    limit: queryLimit(context, LARGEST_PAGE) ?? DEFAULT_PAGE,
    cursor: queryText(context, "cursor"),
    from: queryTime(context, "from"),
    until: queryTime(context, "until"),
    types: queryList(context, "types"),
    run_id: queryText(context, "run_id"),
  };
  const { events, scanned } = readVisibleEvents(deps, principalOf(context), assignmentOf(context), query);
  // payload_encrypted is dropped from each event sent out. With limit 3, three events scanned and
  // one visible, the page holds one event, has_more is true and the cursor is the third scanned
  // id. If nothing was scanned, the caller's own cursor is returned, so the next call resumes from
  // the same place. A log that ends exactly on the limit still reports has_more, and the page
  // after it is empty.
  return ok(context, {
    events: events.map(({ payload_encrypted: _keptApart, ...event }) => event),
    cursor: scanned.at(-1)?.id ?? query.cursor,
    has_more: scanned.length === query.limit,
  });
}

/** An upgrade is taken ahead of the routes, so this answers only a request that wasn't one. */
function describeStream(context: RouteContext, { options }: GatewayDeps): Response {
  // Compared in lower case because clients may write the token as "WebSocket".
  if (context.req.header("Upgrade")?.toLowerCase() === "websocket") {
    throw new ApiError("not_implemented", "这个服务进程没有装配 WebSocket 升级");
  }
  // A 426 has to name the wanted protocol in Upgrade, and Connection lists Upgrade because it
  // concerns this one hop only.
  context.header("Upgrade", "websocket");
  context.header("Connection", "Upgrade");
  const description = {
    protocol: WS_SUBPROTOCOL,
    subscribe: {
      op: "subscribe",
      assignment_id: "<assignment_id>",
      since: "<最后一条事件 id，选填>",
      types: WS_DEFAULT_PREFIXES,
    },
    auth: "同源浏览器用会话 cookie；其他调用方用 Sec-WebSocket-Protocol 带 bearer",
    frames: FRAME_KINDS,
    poll_interval_ms: streamOptionsOf(options).pollIntervalMs,
  };
  return ok(context, description, 426);
}
