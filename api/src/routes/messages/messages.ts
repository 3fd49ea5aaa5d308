/*
 * Builds the route table of the inbox: threads, accounts, syncing, hand-off lists, notices and
 * labels, joined at the end by the routes for composing, rules and single messages. Each entry
 * pairs a declaration with a small handler that turns path, query or body into arguments and
 * returns what the port answers. The handlers keep no state and decide nothing about mail
 * themselves. The zod schemas below are shared by a route's declaration and its handler, so what
 * is declared and what is checked stay the same.
 */
import { DESK_ROUTES, MESSAGE_KINDS, type MessageQuery } from "@plenvaro/channels/messages";
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { queryChoice, queryLimit, queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route, RouteContext } from "../../gateway/route.ts";
import { idText, nameText, orgRouteKinds } from "../org/org-requests.ts";
import { composeRoutes } from "./compose.ts";
import type { MessagesPort } from "./messages-port.ts";
import { oneMessageRoutes } from "./one-message.ts";
import { ruleRoutes } from "./rules.ts";

/**
 * Lets a module that imports the routes take the port's type from the same place.
 */
export type { MessagesPort };

/**
 * Serves both the help text of `limit` and the check in listFilterOf, so the two can't drift
 * apart.
 */
const MOST_THREADS = 500;
/**
 * The desk routes count as folder kinds too, after the seven fixed words. `as const` keeps the
 * literal types, without which a checked choice would be just a string.
 */
const FOLDER_KINDS = ["inbox", "sent", "drafts", "trash", "spam", "archive", "custom", ...DESK_ROUTES] as const;
/**
 * These are descriptions for the declaration, not checks. The keys have to match the names that
 * listFilterOf reads, and nothing but care ties them together. The choices of `route` are written
 * out by hand, so a change to DESK_ROUTES needs one here as well, while `folder_kind` follows by
 * itself.
 */
const FILTERS = {
  folder: "文件夹",
  folder_kind: FOLDER_KINDS.join("、"),
  account: "邮箱",
  label: "标签",
  route: "inbox、support、kol 或 b2b",
  q: "搜索",
  unread: "true",
  starred: "true",
  pending_route: "true：建议的岗位还等人确认",
  claim: "unclaimed 或 notice",
  limit: `最多 ${MOST_THREADS}`,
};

/**
 * Whole days from 1 to 3650: 0, 1.5 and 3651 are refused. Without `days` the port gets undefined
 * and has to pick the span.
 */
const BackfillBody = z.object({ account: idText, days: z.int().min(1).max(3650).optional() });
/**
 * `partial` makes each way of choosing notices optional, so they can be combined, and `{}` passes
 * as well. What an empty choice means is left to the port.
 */
const AckBody = z
  .object({ thread_ids: z.array(z.string()).max(5000), kind: z.enum(MESSAGE_KINDS), suspicious: z.boolean() })
  .partial();
/**
 * Holds the name alone, since the label's id comes from the path. The handler spreads this body
 * after that id, so an `id` field added here would override the one in the path.
 */
const LabelBody = z.object({ name_zh: nameText });
/**
 * The label in the path is the one merged away, and `into` is the one that stays: a post to
 * `labels/a/merge` with `into` set to `b` calls mergeLabels("a", "b").
 */
const MergeBody = z.object({ into: idText });

/**
 * Turns the query string into the filter for `port.threads`. Text, choices and the limit go
 * through the gateway's helpers; flags and `claim` are settled here.
 */
function listFilterOf(context: RouteContext): MessageQuery {
  const text = (name: string) => queryText(context, name);
  // Only the exact word `true` sets a flag. `unread=false`, `unread=1` and no `unread` at all give
  // the same false, so a caller can't tell them apart in the result.
  const flag = (name: string): boolean => context.req.query(name) === "true";
  // Kept in a constant so that the comparison below narrows it to the two literals. Another word,
  // such as `claim=me`, becomes undefined instead of an error.
  const claim = text("claim");
  return {
    folder: text("folder"),
    folder_kind: queryChoice(context, "folder_kind", FOLDER_KINDS),
    account: text("account"),
    label: text("label"),
    route: queryChoice(context, "route", ["inbox", ...DESK_ROUTES]),
    q: text("q"),
    unread: flag("unread"),
    starred: flag("starred"),
    pending_route: flag("pending_route"),
    claim: claim === "unclaimed" || claim === "notice" ? claim : undefined,
    limit: queryLimit(context, MOST_THREADS),
  };
}

/** The inbox is for the brand's members in person: a run reads mail only through its tools. */
export function messageRoutes(portOf: (actor: Actor) => Promise<MessagesPort>): Route[] {
  const { forPeople } = orgRouteKinds(portOf, "messages");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/messages",
        operationId: "listMessageThreads",
        summary: "会话，最近的在前",
        query: FILTERS,
        returns: "{ threads }",
      },
      ({ port, context }) => port.threads(listFilterOf(context)),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/messages/threads/:id",
        operationId: "getMessageThread",
        summary: "一条会话和它的信",
        returns: "{ thread, messages, agent_state? }",
      },
      ({ port, path }) => port.thread(path("id")),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/messages/accounts",
        operationId: "listMessageAccounts",
        summary: "邮箱、文件夹和未读数",
        returns: "{ accounts }",
      },
      ({ port }) => port.accounts(),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/messages/accounts/:id/sender",
        operationId: "getMessageSender",
        summary: "一只邮箱用什么名字和地址发信",
        query: { force: "true：重新核对别名" },
        returns: "SenderView",
      },
      ({ port, context, path }) => port.sender(path("id"), queryText(context, "force") === "true"),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/sync",
        operationId: "syncMessages",
        summary: "现在就收信",
        returns: "SyncReport",
      },
      ({ port }) => port.sync(),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/backfill",
        operationId: "backfillMessages",
        summary: "再往前取一段旧信",
        body: BackfillBody,
        returns: "{ backfill_floor }",
      },
      async ({ port, context }) => {
        // The body is awaited first, so one that fails its schema never reaches the port.
        const { account, days } = await body(context, BackfillBody);
        return port.backfill(account, days);
      },
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/messages/guessed",
        operationId: "listGuessedHandOffs",
        summary: "最近 7 天 AI 自己交出去的",
        returns: "{ rows }",
      },
      ({ port }) => port.guessed(),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/messages/positions",
        operationId: "listMessagePositions",
        summary: "信能交给哪些岗位",
        returns: "{ positions }",
      },
      ({ port }) => port.positions(),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/notices/ack",
        operationId: "ackNotices",
        summary: "一批通知都知道了",
        body: AckBody,
        returns: "{ acked, writeback? }",
      },
      async ({ port, actor, context }) => port.ackNotices(actor, await body(context, AckBody)),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/messages/labels",
        operationId: "listMessageLabels",
        summary: "标签",
        returns: "{ labels }",
      },
      ({ port }) => port.labels(),
    ),
    forPeople(
      {
        method: "put",
        path: "/v1/messages/labels/:id",
        operationId: "putMessageLabel",
        summary: "建标签或改名",
        body: LabelBody,
        returns: "{ labels }",
      },
      async ({ port, context, path }) => port.putLabel({ id: path("id"), ...(await body(context, LabelBody)) }),
    ),
    forPeople(
      {
        method: "delete",
        path: "/v1/messages/labels/:id",
        operationId: "deleteMessageLabel",
        summary: "删标签；内置的删不了",
        returns: "{ deleted }",
      },
      ({ port, path }) => port.deleteLabel(path("id")),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/labels/:id/merge",
        operationId: "mergeMessageLabels",
        summary: "把这个标签并到另一个里",
        body: MergeBody,
        returns: "{ moved, labels }",
      },
      async ({ port, context, path }) => port.mergeLabels(path("id"), (await body(context, MergeBody)).into),
    ),
    ...composeRoutes(portOf),
    ...ruleRoutes(portOf),
    // Last, since an id stands where the others have a word.
    ...oneMessageRoutes(portOf),
  ];
}
