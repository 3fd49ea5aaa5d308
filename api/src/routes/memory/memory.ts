/*
 * Declares the routes over a person's layered memory: list, search, journal, single entries, and
 * the steps that confirm, retire, move or copy them. They are built by `memoryRoute`, which
 * refuses a run's token, resolves the actor, gets that actor's port and wraps the answer. Routes
 * about a whole layer read it from the query with `layerOf`; those about one entry take its id
 * from the path. Rights to a layer are checked behind the port, which is why each call hands over
 * the `person_id`.
 */
import type { Actor } from "@plenvaro/contracts";
import { ApiError } from "../../gateway/api-error.ts";
import { ok } from "../../gateway/envelopes.ts";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { queryChoice, queryLimit, queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import { param, resolveActor } from "../../gateway/request-context.ts";
import {
  route,
  type Route,
  type RouteContext,
  type RouteDeclaration,
  type RouteParameter,
} from "../../gateway/route.ts";
import {
  CopyBody,
  EntryPatchBody,
  type LayerName,
  MEMORY_TIERS,
  type MemoryPort,
  NewEntryBody,
  PromoteBody,
  RetireBody,
} from "./memory-port.ts";

/**
 * "all" is a choice for the query, not a status that an entry has. With no choice the port gets
 * undefined.
 */
const STATUSES = ["live", "pending", "superseded", "all"] as const;
const MOST_HITS = 100;

/**
 * These entries describe the parameters; the check that `tier` is there and known happens in
 * `layerOf`. `scope_id` isn't marked as required because `company` and `personal` do without it.
 */
const LAYER_PARAMS: RouteParameter[] = [
  { name: "tier", in: "query", required: true, description: MEMORY_TIERS.join(" / ") },
  { name: "scope_id", in: "query", description: "哪一个部门、岗位或职责" },
];

/**
 * Gets the person's id instead of the whole actor, since that is all the port's methods take.
 */
type Answer = (port: MemoryPort, person_id: string, context: RouteContext) => unknown;

/**
 * `GET /v1/memory/search` and `GET /v1/memory/journal` also fit the pattern `/v1/memory/:id`, so
 * they stand before it in the list. Under a router that takes the first match, the other order
 * would look for an entry with the id "search". Keep new fixed paths above the `:id` routes as
 * well.
 */
export function memoryRoutes(portOf: (actor: Actor) => Promise<MemoryPort>): Route[] {
  // `tag` and `auth` are left out of the declaration's type, so a route can't set its own. The
  // token check covers reads as well as writes and comes first, before a port is fetched. No
  // status is passed to `ok`, so routes that create something answer with its default too.
  const memoryRoute = (declaration: Omit<RouteDeclaration, "tag" | "auth">, answer: Answer): Route =>
    route({ tag: "memory", auth: "bearer", assignment: true, ...declaration }, async (context, deps) => {
      // A run gets its memory in the prompt. With a person's token it could read their own, or write itself a rule.
      refuseRuntimeToken(context);
      const actor = resolveActor(context, deps);
      return ok(context, await answer(await portOf(actor), actor.person_id, context));
    });

  return [
    memoryRoute(
      {
        method: "get",
        path: "/v1/memory",
        operationId: "listMemory",
        summary: "一层里记了什么",
        params: [...LAYER_PARAMS, { name: "status", in: "query", description: `${STATUSES.join(" / ")}，默认 live` }],
        returns: "{ tier, scope_id, summary, bytes, max_bytes, entries }",
      },
      (port, person_id, context) => port.list(person_id, layerOf(context), queryChoice(context, "status", STATUSES)),
    ),
    memoryRoute(
      {
        method: "get",
        path: "/v1/memory/search",
        operationId: "searchMemory",
        summary: "在一层记忆里搜",
        params: [
          ...LAYER_PARAMS,
          { name: "q", in: "query", required: true, description: "要搜的话" },
          { name: "limit", in: "query", description: `最多几条，不超过 ${MOST_HITS}` },
        ],
        returns: "{ hits: [{ entry, score }] }",
      },
      (port, person_id, context) => {
        // Read before `q`, so a request that lacks both hears about the tier first.
        const layer = layerOf(context);
        const query = queryText(context, "q");
        // `required` in the parameter list is part of the description; this check makes the
        // handler's `query` a string for certain.
        if (query === undefined) throw new ApiError("invalid_input", "要搜什么？");
        // Without a `limit` the port gets undefined and uses its own number.
        return { hits: port.search(person_id, layer, query, queryLimit(context, MOST_HITS)) };
      },
    ),
    memoryRoute(
      {
        method: "get",
        path: "/v1/memory/journal",
        operationId: "listMemoryChanges",
        summary: "这一层最近谁记了、改了、删了什么",
        params: LAYER_PARAMS,
        returns: "{ changes: [{ at, kind, entry_id, text, by, written_by, reason? }] }",
      },
      (port, person_id, context) => ({ changes: port.journal(person_id, layerOf(context)) }),
    ),
    memoryRoute(
      {
        method: "post",
        path: "/v1/memory",
        operationId: "addMemory",
        summary: "手写一条记忆",
        body: NewEntryBody,
        returns: "MemoryEntry",
      },
      async (port, person_id, context) => port.add(person_id, await body(context, NewEntryBody)),
    ),
    memoryRoute(
      {
        method: "post",
        path: "/v1/memory/copy",
        operationId: "copyPositionMemory",
        summary: "把一个岗位的记忆复制给另一个岗位",
        body: CopyBody,
        returns: "{ copied }",
      },
      async (port, person_id, context) => {
        // Both are scope ids of positions, so no tier is sent. The copy goes from `from` to
        // `into`; swapping the two would write into the wrong position, and the types wouldn't
        // show it, as both are strings.
        const { from, into } = await body(context, CopyBody);
        return { copied: port.copyPosition(person_id, from, into) };
      },
    ),
    memoryRoute(
      { method: "get", path: "/v1/memory/:id", operationId: "getMemory", summary: "一条记忆", returns: "MemoryEntry" },
      (port, person_id, context) => port.get(person_id, param(context, "id")),
    ),
    memoryRoute(
      {
        method: "get",
        path: "/v1/memory/:id/origin",
        operationId: "getMemoryOrigin",
        summary: "一条记忆是从哪里来的",
        returns:
          "{ kind: assistant_message / matter / run / lessons / none, href?, quote?, approval_item_id?, approved_by? }",
      },
      (port, person_id, context) => port.origin(person_id, param(context, "id")),
    ),
    memoryRoute(
      {
        method: "patch",
        path: "/v1/memory/:id",
        operationId: "editMemory",
        summary: "改一条记忆的内容、置顶、优先级或有效期",
        body: EntryPatchBody,
        returns: "MemoryEntry",
      },
      async (port, person_id, context) =>
        port.edit(person_id, param(context, "id"), await body(context, EntryPatchBody)),
    ),
    memoryRoute(
      {
        method: "delete",
        path: "/v1/memory/:id",
        operationId: "removeMemory",
        summary: "删掉一条记忆；AI 记的，之后不会自己再记",
        returns: "{ deleted }",
      },
      async (port, person_id, context) => {
        // Awaited because `remove` resolves to nothing: a failure has to reject here, or the route
        // would answer `deleted: true` for an entry that is still there.
        await port.remove(person_id, param(context, "id"));
        return { deleted: true };
      },
    ),
    memoryRoute(
      {
        method: "post",
        path: "/v1/memory/:id/confirm",
        operationId: "confirmMemory",
        summary: "确认一条等人点头的记忆",
        returns: "MemoryEntry",
      },
      (port, person_id, context) => port.confirm(person_id, param(context, "id")),
    ),
    memoryRoute(
      {
        method: "post",
        path: "/v1/memory/:id/retire",
        operationId: "retireMemory",
        summary: "作废一条记忆，可以同时写一条来替它",
        body: RetireBody,
        returns: "{ retired, replacement? }",
      },
      async (port, person_id, context) => {
        // Without a `replacement` the entry is just retired. With one, the port writes the new
        // entry in the same call and gives both back, so a client needs no second request.
        const { replacement } = await body(context, RetireBody);
        return port.retire(person_id, param(context, "id"), replacement);
      },
    ),
    memoryRoute(
      {
        method: "post",
        path: "/v1/memory/:id/promote",
        operationId: "promoteMemory",
        summary: "把一条记忆挪到另一层",
        body: PromoteBody,
        returns: "{ promoted, retired }",
      },
      async (port, person_id, context) => {
        // The body's names say that they mean the target, while the port wants a plain
        // `LayerName`. So `{ to_tier: "department", to_scope_id: "d1" }` becomes `{ tier:
        // "department", scope_id: "d1" }`. The source layer isn't sent; the port has to find it
        // through the entry's id.
        const { to_tier: tier, to_scope_id: scope_id } = await body(context, PromoteBody);
        return port.promote(person_id, param(context, "id"), { tier, scope_id });
      },
    ),
  ];
}

/**
 * Gives the layer that the query names, or throws `invalid_input` with the list of tiers when
 * there is none. It doesn't check that a scope fits its tier: `tier=department` without a
 * `scope_id` passes with undefined, and the port has to deal with it.
 */
function layerOf(context: RouteContext): LayerName {
  const tier = queryChoice(context, "tier", MEMORY_TIERS);
  if (tier === undefined) throw new ApiError("invalid_input", `tier 只能是 ${MEMORY_TIERS.join(" / ")}`);
  return { tier, scope_id: queryText(context, "scope_id") };
}
