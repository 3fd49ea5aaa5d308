/*
 * Serves the administrative side: connections, requests to connect, OAuth clients, runtime tokens
 * and a check of the network. A middleware compares the bearer token with the admin token before
 * the routes. Bodies are checked against the schemas at the top, the work is done by the shared
 * parts, and connections are shown through viewOf, without credentials.
 */
import { createHash, timingSafeEqual } from "node:crypto";
import { Hono } from "hono";
import { z } from "zod";
import { beginConnect, connectByForm, requestView } from "../connections/connect.ts";
import { viewOf } from "../connections/connections.ts";
import type { OAuthConfigView } from "../protocol.ts";
import { providerOf, providersOf, providerView } from "../providers/index.ts";
import { RuntimeError } from "../runtime-error.ts";
import type { Parts } from "../runtime.ts";
import { bearerOf, bodyOf } from "./answers.ts";
import { checkEgress } from "./egress.ts";

/**
 * Trimmed before it is measured, so a name made of blanks is refused as empty.
 */
const name = z.string().trim().min(1).max(200);
const texts = z.array(z.string().min(1));
/** Ids and names stand in the same lists, so no name may look like an id. */
const connectionName = name.refine((text) => !text.startsWith("conn_"), "must not start with conn_");

const connectInput = z.object({ service: name, connectionName });
const formInput = connectInput.extend({
  authType: z.enum(["oauth2", "api_key"]),
  fields: z.record(z.string(), z.string()),
  requestId: z.string().optional(),
});
const oauthConfig = z.object({
  clientId: name,
  clientSecret: z.string().trim().min(1).optional(),
  requestedScopes: texts.min(1).optional(),
});
/**
 * Of the lists only allowedDocuments may be left out, and carryOut reads that as no limit.
 * Defaulting it to [] would refuse every action that runs documents.
 */
const tokenScope = z.object({
  name,
  allowedActions: texts,
  blockedActions: texts,
  allowedProxies: texts,
  allowedConnections: texts,
  allowedDocuments: texts.optional(),
  expiresInSeconds: z.int().positive().optional(),
});

/** What the server asks on its own behalf. */
export function adminRoutes(parts: Parts): Hono {
  const { connections, requests, clients, grants, tokens, settings, network } = parts;
  const app = new Hono();

  const configOf = (service: string): OAuthConfigView => {
    const { auth } = providerOf(service);
    if (auth.type !== "oauth2") throw new RuntimeError("not_found", `${service} 不用 OAuth 连接。`);
    const client = clients.get(service);
    // Without a client both are missing. With an id but no secret this is ["clientSecret"] and
    // configured is false. The view shows the clientId, but of the secret only whether it is
    // missing.
    const missingFields = (["clientId", "clientSecret"] as const).filter((field) => !client?.[field]);
    return {
      service,
      configured: missingFields.length === 0,
      missingFields,
      expectedRedirectUri: parts.redirectUri(),
      ...(client && { clientId: client.clientId }),
      effectiveScopes: [...(client?.requestedScopes ?? auth.scopes)],
    };
  };

  app.use(async (context, next) => {
    if (!isSame(bearerOf(context), settings.adminToken)) throw new RuntimeError("unauthenticated", "管理令牌不对。");
    await next();
  });

  app.get("/providers", (context) => context.json({ data: providersOf([]) }));
  app.get("/providers/:service", (context) =>
    context.json({ data: providerView(providerOf(context.req.param("service"))) }),
  );

  app.get("/connections", (context) => context.json({ data: connections.list().map(viewOf) }));
  app.post("/connections", async (context) =>
    context.json({ data: viewOf(await connectByForm(parts, await bodyOf(context, formInput))) }),
  );
  app.patch("/connections/:id", async (context) => {
    // Takes the same schema as a new connection, so renaming can't bring in a name that starts
    // with conn_.
    const { connectionName: renamed } = await bodyOf(context, connectInput.pick({ connectionName: true }));
    return context.json({ data: viewOf(connections.rename(context.req.param("id"), renamed)) });
  });
  app.delete("/connections/:id", async (context) => {
    const connection = connections.existing(context.req.param("id"));
    // Comes before remove, which deletes the credentials that are to be revoked. If revoke throws,
    // the connection stays. Without revoke=true the provider isn't asked and the answer says
    // false.
    const revoked = context.req.query("revoke") === "true" && (await grants.revoke(connection));
    connections.remove(connection.id);
    return context.json({ data: { revoked } });
  });

  app.post("/connect-requests", async (context) => {
    const request = await beginConnect(parts, await bodyOf(context, connectInput), parts.redirectUri());
    // The answer holds the request's id, with which the route below tells how it stands.
    return context.json({ data: requestView(requests, request) });
  });
  app.get("/connect-requests/:id", (context) =>
    context.json({ data: requestView(requests, requests.get(context.req.param("id"))) }),
  );

  app.get("/oauth/configs", (context) => {
    // Filtered first, since configOf throws for a service without OAuth and would fail the whole
    // list.
    const services = providersOf([]).filter(({ authTypes }) => authTypes.includes("oauth2"));
    return context.json({ data: services.map(({ service }) => configOf(service)) });
  });
  app.put("/oauth/configs/:service", async (context) => {
    const service = context.req.param("service");
    // Called for its check alone: a service without OAuth throws here, before the body is read or
    // a client is set.
    configOf(service);
    clients.set(service, await bodyOf(context, oauthConfig));
    return context.json({ data: configOf(service) });
  });

  app.post("/runtime-tokens", async (context) =>
    context.json({ data: tokens.mint(await bodyOf(context, tokenScope)) }),
  );
  app.delete("/runtime-tokens/:id", (context) => {
    tokens.remove(context.req.param("id"));
    return context.json({ data: {} });
  });

  app.get("/egress", async (context) => context.json(await checkEgress(network)));
  return app;
}

function isSame(given: string, expected: string): boolean {
  // timingSafeEqual throws on buffers of different lengths. SHA-256 gives 32 bytes for a text of
  // any length, so a token that is too short or too long just compares as unequal.
  const [a, b] = [given, expected].map((text) => createHash("sha256").update(text).digest());
  // The tests for undefined satisfy the type checker, as two texts always give two digests.
  return a !== undefined && b !== undefined && timingSafeEqual(a, b);
}
