/*
 * Declares the routes to open, list, read and speak in matters. They share `answering`, which
 * resolves the actor, gets that actor's port, runs the route's own step and wraps the result in
 * the response envelope. The two routes that write call `refuseRuntimeToken` before they read the
 * body, as what they take in counts as a person's words. Which matters an actor may see is left to
 * the port, so each call to it passes the actor along.
 */
import type { Actor } from "@plenvaro/contracts";
import type { Matter, MatterFilter, MatterView, Said, TimelineFilter, TimelinePage } from "@plenvaro/work";
import { z } from "zod";
import { ok } from "../gateway/envelopes.ts";
import { refuseRuntimeToken } from "../gateway/guards.ts";
import { queryChoice, queryLimit, queryText } from "../gateway/query-values.ts";
import { body } from "../gateway/request-body.ts";
import { param, resolveActor } from "../gateway/request-context.ts";
import { route, type Route, type RouteContext, type RouteParameter } from "../gateway/route.ts";
import { MAX_MESSAGE_BYTES, SentMedia } from "./shared/sent-media.ts";

/** A matter that the actor may not see is not found. */
export interface MattersPort {
  /** In the position that the actor acts for. With a brief, a run starts on it. */
  open(actor: Actor, opening: MatterOpening): Promise<{ matter: Matter; run_id?: string }>;
  /**
   * `next_cursor` goes back in as the next query's `cursor`; without one the list has ended.
   */
  list(actor: Actor, query: MattersQuery): { items: Matter[]; next_cursor?: string };
  /**
   * `limit` bounds the timeline that comes with the matter. Older entries are fetched through
   * `timeline`.
   */
  view(actor: Actor, id: string, limit?: number): MatterView;
  timeline(actor: Actor, id: string, filter: TimelineFilter): TimelinePage;
  say(actor: Actor, id: string, words: MatterWords): Promise<Said>;
}

/**
 * Picks its fields from the filter of the work package, so a changed type there shows up here at
 * compile time. `cursor` is added because paging belongs to the request.
 */
export interface MattersQuery extends Pick<MatterFilter, "status" | "kind" | "position_id" | "archived" | "limit"> {
  cursor?: string | undefined;
}

/**
 * Counted in characters, as zod's `max` goes by the string's length. The size of the whole message
 * body, media included, is limited in bytes by `MAX_MESSAGE_BYTES`.
 */
const LONGEST_MESSAGE = 100_000;
const LONGEST_PAGE = 200;

/**
 * Both fields may be missing, so `{}` opens a matter on which no run starts.
 */
const openingBody = z.object({
  title: z.string().max(200).optional(),
  brief: z.string().max(LONGEST_MESSAGE).optional(),
});
/**
 * `text` must be present but may be "", which leaves room for a message that only carries media or
 * uploads.
 */
const messageBody = SentMedia.extend({
  text: z.string().max(LONGEST_MESSAGE),
  /** The ids of images that were uploaded to the matter before. */
  uploads: z.array(z.string().max(200)).max(10).optional(),
});

/** Without a title, the brief's first line is taken. */
export type MatterOpening = z.infer<typeof openingBody>;

/** What a person says in a matter, and what they send along. */
export type MatterWords = z.infer<typeof messageBody>;

/**
 * `as const` keeps "bearer" a literal type; widened to string, it would lose the exact value when
 * spread into a declaration.
 */
const SIGNED_IN = { tag: "matter", auth: "bearer" } as const;
const MATTER: RouteParameter = { name: "id", in: "path", required: true, description: "这件事的 id" };
/**
 * The 50 in this text isn't set in these routes. Without a `limit` the handlers pass undefined on,
 * and the default comes from behind the port. Change the two together.
 */
const LIMIT: RouteParameter = { name: "limit", in: "query", description: `一页几条，默认 50，最多 ${LONGEST_PAGE}` };

export function matterRoutes(portOf: (actor: Actor) => Promise<MattersPort>): Route[] {
  // Builds a handler from a step that needs only the port, the actor and the context. The step may
  // return a value or a promise, since its result is awaited. The port is fetched before the step
  // runs, so a refusal inside the step comes after `portOf`.
  const answering =
    (
      ask: (port: MattersPort, actor: Actor, context: RouteContext) => unknown,
      status: 200 | 201 = 200,
    ): Route["handler"] =>
    async (context, deps) => {
      const actor = resolveActor(context, deps);
      return ok(context, await ask(await portOf(actor), actor, context), status);
    };
  return [
    route(
      {
        ...SIGNED_IN,
        method: "post",
        path: "/v1/matters",
        operationId: "openMatter",
        summary: "在我的岗位里开一件事；带着交代就让 AI 马上开始",
        assignment: true,
        body: openingBody,
        returns: "{ matter, run_id? }",
      },
      answering(async (port, actor, context) => {
        // Stands before the body is read and before `open`, so that a refused call creates no
        // matter and starts no run.
        refuseRuntimeToken(context);
        return port.open(actor, await body(context, openingBody));
      }, 201),
    ),
    route(
      {
        ...SIGNED_IN,
        method: "get",
        path: "/v1/matters",
        operationId: "listMatters",
        summary: "我看得到的事，最近有动静的在前",
        params: [
          { name: "status", in: "query", description: "open / waiting / closed" },
          { name: "kind", in: "query", description: "只要这一类" },
          { name: "position_id", in: "query", description: "只要这个岗位（assignment）的" },
          { name: "archived", in: "query", description: "true 只列已归档的；默认只列没归档的" },
          { name: "cursor", in: "query", description: "上一页的 next_cursor" },
          LIMIT,
        ],
        returns: "{ items, next_cursor? }",
      },
      answering((port, actor, context) => port.list(actor, mattersQuery(context))),
    ),
    route(
      {
        ...SIGNED_IN,
        method: "get",
        path: "/v1/matters/:id",
        operationId: "getMatter",
        summary: "一件事，连同它最新的时间线和待办",
        params: [MATTER, LIMIT],
        returns: "{ matter, timeline, has_more, todos, open_card_ids, pinned_labels }",
      },
      answering((port, actor, context) => port.view(actor, param(context, "id"), queryLimit(context, LONGEST_PAGE))),
    ),
    route(
      {
        ...SIGNED_IN,
        method: "get",
        path: "/v1/matters/:id/timeline",
        operationId: "getMatterTimeline",
        summary: "往前翻一件事的时间线",
        params: [MATTER, { name: "before_id", in: "query", description: "只要这一条之前的" }, LIMIT],
        returns: "{ timeline, has_more }",
      },
      answering((port, actor, context) => {
        // `before_id` is the oldest entry the caller already has. Without it the port gets
        // undefined and no upper bound is set.
        const page = { before_id: queryText(context, "before_id"), limit: queryLimit(context, LONGEST_PAGE) };
        return port.timeline(actor, param(context, "id"), page);
      }),
    ),
    route(
      {
        ...SIGNED_IN,
        method: "post",
        path: "/v1/matters/:id/messages",
        operationId: "sayInMatter",
        summary: "在一件事里说话：AI 正在做就插进去，没在做就让它开始",
        assignment: true,
        params: [MATTER],
        body: messageBody,
        maxBodyBytes: MAX_MESSAGE_BYTES,
        returns: "{ message, outcome: started / inserted / queued / noted, run_id? }",
      },
      answering(async (port, actor, context) => {
        // What is said here counts as the person's own words, and those can settle a card.
        refuseRuntimeToken(context);
        // The response is 201 whatever the outcome, so a client has to read `outcome` to learn
        // whether a run started, took the words in or merely noted them.
        return port.say(actor, param(context, "id"), await body(context, messageBody));
      }, 201),
    ),
  ];
}

/**
 * Turns the query's texts into the port's filter. The filter takes a list of statuses and the
 * query names one, so "open" becomes `["open"]`, while a missing status stays undefined and
 * filters nothing. `archived` always gets a value: a missing one becomes false, which lists what
 * isn't archived, so one call can't ask for both kinds.
 */
function mattersQuery(context: RouteContext): MattersQuery {
  const status = queryChoice(context, "status", ["open", "waiting", "closed"]);
  return {
    status: status && [status],
    kind: queryText(context, "kind"),
    position_id: queryText(context, "position_id"),
    archived: queryChoice(context, "archived", ["true", "false"]) === "true",
    cursor: queryText(context, "cursor"),
    limit: queryLimit(context, LONGEST_PAGE),
  };
}
