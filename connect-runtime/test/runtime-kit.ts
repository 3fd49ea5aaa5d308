import assert from "node:assert/strict";
import type { ConnectionView, ConnectRequestView, MintedToken, TokenScope } from "@plenvaro/connect-runtime";
import { GOOGLE_CLIENT, type GoogleStandIn, type RunningRuntime, type Shop } from "@plenvaro/connect-runtime/testing";

/** A token for one connection, which may do anything there. */
export async function tokenFor(
  runtime: RunningRuntime,
  connection: string,
  scope: Partial<TokenScope> = {},
): Promise<MintedToken> {
  const all = { name: "test", allowedActions: ["*"], blockedActions: [], allowedProxies: [] };
  // The scope comes last, so an allowedConnections in it replaces the single connection given as
  // an argument instead of adding to it.
  const body = { ...all, allowedConnections: [connection], ...scope };
  return (await runtime.admin<MintedToken>("POST", "/api/runtime-tokens", body)).data;
}

export async function beginGmail(runtime: RunningRuntime, connectionName = "default--a"): Promise<ConnectRequestView> {
  await runtime.admin("PUT", "/api/oauth/configs/gmail", GOOGLE_CLIENT);
  const input = { service: "gmail", connectionName };
  return (await runtime.admin<ConnectRequestView>("POST", "/api/connect-requests", input)).data;
}

export async function polled(runtime: RunningRuntime, id: string): Promise<ConnectRequestView> {
  return (await runtime.admin<ConnectRequestView>("GET", `/api/connect-requests/${id}`)).data;
}

/** The id of the new connection. */
export async function connectGmail(runtime: RunningRuntime, google: GoogleStandIn, name?: string): Promise<string> {
  // An undefined name falls back to the default of beginGmail, so two calls without a name ask for
  // the same connection name.
  const request = await beginGmail(runtime, name);
  const page = await google.authorize(request.authorizationUrl ?? "");
  // The text of the page is the assertion's message, so a failed authorization shows what the page
  // said.
  assert.equal(page.status, 200, await page.text());
  const { status, connectionId } = await polled(runtime, request.id);
  assert.equal(status, "connected");
  // assert.fail never returns, which leaves string as the type of the whole expression.
  return connectionId ?? assert.fail("no connection");
}

export async function connectShop(runtime: RunningRuntime, shop: Shop, connectionName: string): Promise<string> {
  const fields = { apiKey: shop.token, shopDomain: shop.domain };
  const input = { service: "shopify", connectionName, authType: "api_key", fields };
  return (await runtime.admin<ConnectionView>("POST", "/api/connections", input)).data.id;
}

export async function connectionsOf(runtime: RunningRuntime): Promise<ConnectionView[]> {
  return (await runtime.admin<ConnectionView[]>("GET", "/api/connections")).data;
}
