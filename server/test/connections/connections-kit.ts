/*
 * Sets up what the connection tests share and performs the steps by which a person connects a shop
 * or a mailbox. The runtime comes first, because its URL and token reach the server only through
 * the env given at the start. A shop brings its client in the request's fields, whereas Gmail
 * needs setGoogleClient once before connectGmail. Each step goes through the HTTP routes and
 * throws when the answer isn't the kind expected.
 */
import {
  GOOGLE_CLIENT,
  type GoogleStandIn,
  type ShopifyStandIn,
  startRuntime,
} from "@plenvaro/connect-runtime/testing";
import type { ConnectAnswer, ConnectionRow, RequestAnswer } from "@plenvaro/api/routes/connections/connections";
import { type Client, dataOf, type InProcessServer, type Scope, startTestServer } from "@plenvaro/server/testing";
import { connections } from "../../src/connections/feature.ts";

/** The real runtime, which reaches these stand-ins in place of the providers, and what a server is told to use it. */
export async function startConnector(t: Scope, providers: readonly (GoogleStandIn | ShopifyStandIn)[]) {
  const origins = providers.flatMap((provider) => provider.origins);
  const runtime = await startRuntime(t, { origins });
  return {
    runtime,
    env: {
      PLENVARO_CONNECT_URL: runtime.url,
      REVEV_CONNECT_ADMIN_TOKEN: runtime.adminToken,
      REVEV_CONNECT_ORIGINS: origins.join(","),
    },
  };
}

export async function startWorld(t: Scope, providers: readonly (GoogleStandIn | ShopifyStandIn)[]) {
  const { runtime, env } = await startConnector(t, providers);
  const server = await startTestServer(t, { env });
  return { runtime, server, owner: server.owner };
}

/**
 * Goes past HTTP to the feature's own objects for one brand, which needs a server in the same
 * process. Without a workspace it is the owner's brand.
 */
export function brandConnections(server: InProcessServer, workspace_id = server.owner.workspace_id) {
  return server.inside.brands.forWorkspace(workspace_id).use(connections);
}

export async function connectShop(owner: Client, shopify: ShopifyStandIn, index = 0): Promise<ConnectionRow> {
  const shop = shopify.shops[index];
  if (!shop) throw new Error(`There is no shop ${index}.`);
  const fields = { shop_domain: shop.domain, client_id: shop.client.id, client_secret: shop.client.secret };
  const answer = await dataOf(owner.post<ConnectAnswer>("/v1/connections", { service: "shopify", fields }));
  // A request can succeed and still answer with something other than a connection. Throwing the
  // whole answer makes the test fail here, with the reason in view.
  if (!("connection" in answer)) throw new Error(JSON.stringify(answer));
  return answer.connection;
}

export async function setGoogleClient(owner: Client): Promise<void> {
  const { clientId: client_id, clientSecret: client_secret } = GOOGLE_CLIENT;
  await dataOf(owner.put("/v1/connections/oauth-clients/gmail", { client_id, client_secret }));
}

/** Goes through Google's page as a person would. */
export async function connectGmail(owner: Client, google: GoogleStandIn, body = {}): Promise<RequestAnswer> {
  // `body` is spread last, so a caller can add `personal` or an alias.
  const begun = await dataOf(owner.post<ConnectAnswer>("/v1/connections", { service: "gmail", ...body }));
  if (!("authorization_url" in begun)) throw new Error(JSON.stringify(begun));
  await google.authorize(begun.authorization_url);
  // The request is read once, after Google's page is done. Its `connection` may be absent, which
  // callers have to check.
  return dataOf(owner.get<RequestAnswer>(`/v1/connections/requests/${begun.request_id}`));
}
