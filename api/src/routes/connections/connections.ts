/*
 * Exposes a brand's connections to outside services over HTTP: what can be connected, connecting,
 * following an authorization, testing and removing. Bodies are checked here and the rest is handed
 * to the port. Connecting may end at once or answer with a `request_id`, which the client then
 * polls until the request settles. The OAuth client is the exception among the routes: it belongs
 * to the whole server, so it is built with plain `route` and does its own guarding and wrapping.
 * The port's types are exported again, so importers needn't know where they are declared.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import { ok } from "../../gateway/envelopes.ts";
import { requireServerOwner } from "../../gateway/guards.ts";
import { param, resolveActor } from "../../gateway/request-context.ts";
import { route, type Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";
import type { ConnectionsPort } from "./connections-port.ts";

export type {
  CheckAnswer,
  ConnectableService,
  ConnectAnswer,
  ConnectInput,
  ConnectionRow,
  ConnectionsPort,
  OAuthClientChange,
  OAuthClientState,
  RequestAnswer,
  ServiceField,
} from "./connections-port.ts";

/**
 * Trimming comes before the length check, so a value of spaces only is shortened to nothing and
 * refused.
 */
const text = z.string().trim().min(1).max(200);
/**
 * The alias has to pass the limit of 200 it inherits as well as its own of 60. "my-shop" passes;
 * "my--shop" and "conn_shop" are refused. Loosening this rule would let an alias be mistaken for
 * an id or for a brand's prefix.
 */
const ConnectBody = z.object({
  service: text,
  // Two hyphens part an alias from its brand where the brands share a runtime, and its ids begin with "conn_".
  alias: text
    .max(60)
    .refine((alias) => !alias.includes("--") && !alias.startsWith("conn_"), "must not contain -- or begin with conn_")
    .optional(),
  personal: z.boolean().optional(),
  fields: z.record(z.string().max(60), z.string().max(4_000)).optional(),
});
/**
 * `client_secret` may be left out, which keeps the stored one, so an owner can change the id or
 * scopes without typing the secret again.
 */
const OAuthClientBody = z.object({
  client_id: z.string().max(500),
  client_secret: z.string().max(1_000).optional(),
  requested_scopes: z.array(z.string().max(300)).max(50).optional(),
});

/**
 * Shared by the two routes whose bodies can carry credentials: connecting a service and setting an
 * OAuth client.
 */
const humanOnly = "账号和密钥只能由自己人填";

export function connectionRoutes(portOf: (actor: Actor) => Promise<ConnectionsPort>): Route[] {
  const { forPeople } = orgRouteKinds(portOf, "connections");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/connections",
        operationId: "listConnections",
        summary: "品牌连着的服务，和自己的个人连接",
        returns: "ConnectionRow[]",
      },
      ({ port, actor }) => port.list(actor),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/connections",
        operationId: "connectService",
        summary: "连一个服务：拿到授权页的地址，或者填表直接连上",
        humanOnly,
        body: ConnectBody,
        returns: "{ connection } | { request_id, authorization_url, on_server_computer? } | { request_id, form }",
      },
      async ({ port, actor, context }) => port.connect(actor, await body(context, ConnectBody)),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/connections/services",
        operationId: "listConnectableServices",
        summary: "能连哪些服务，各要填什么，现在连不连得了",
        returns: "ConnectableService[]",
      },
      ({ port, actor }) => port.services(actor),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/connections/requests/:id",
        operationId: "pollConnectRequest",
        summary: "一次授权到哪一步了",
        returns: "{ status, failure?: { reason, message }, connection? }",
      },
      ({ port, actor, path }) => port.pollRequest(actor, path("id")),
    ),
    route(
      {
        method: "put",
        path: "/v1/connections/oauth-clients/:service",
        operationId: "setOAuthClient",
        summary: "设一个服务的 OAuth 客户端，整台服务器共用；不给密钥就留着原来那个",
        tag: "connections",
        auth: "bearer",
        humanOnly,
        body: OAuthClientBody,
        returns: "{ configured, callback_url? }",
      },
      async (context, deps) => {
        // Stands before the port is opened and the body read, so a caller turned away here reaches
        // neither.
        requireServerOwner(context, deps);
        // `forPeople` hands its handlers a port and an actor; with plain `route` both have to be
        // worked out from the context.
        const port = await portOf(resolveActor(context, deps));
        // The result is wrapped with `ok` by hand, where the `forPeople` handlers return the bare
        // value. No actor is passed on, because the client is set for the server and not for a
        // person.
        return ok(context, await port.setOAuthClient(param(context, "service"), await body(context, OAuthClientBody)));
      },
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/connections/:id/check",
        operationId: "checkConnection",
        summary: "读一下，看一条连接还通不通",
        returns: "{ ok, action?, name?, message? }",
      },
      ({ port, actor, path }) => port.check(actor, path("id")),
    ),
    forPeople(
      {
        method: "delete",
        path: "/v1/connections/:id",
        operationId: "removeConnection",
        summary: "断开一条连接，并在对方那里撤回授权",
        returns: "{ removed, revoked }",
      },
      ({ port, actor, path }) => port.remove(actor, path("id")),
    ),
  ];
}
