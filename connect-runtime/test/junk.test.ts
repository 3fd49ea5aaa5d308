/*
 * Sends awkward values to the runtime's admin requests and provider actions, replacing one field
 * at a time in bodies that are otherwise sound. A refusal counts as a good answer, and a status of
 * 500 or more is noted with the place where it came from. The notes are compared once at the end,
 * so a single run names all the places that failed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startGoogle, startRuntime, startShopify } from "@plenvaro/connect-runtime/testing";
import { connectGmail, connectShop, tokenFor } from "./runtime-kit.ts";

const VALUES = [
  null,
  "",
  "\0",
  "\ud800",
  "__proto__",
  -1,
  1e99,
  true,
  [null],
  { __proto__: null, a: 1 },
  "x".repeat(100_000),
];

test("no junk makes a request fail inside the runtime", async (t) => {
  const [google, shopify] = [await startGoogle(t), await startShopify(t)];
  const runtime = await startRuntime(t, { origins: [...google.origins, ...shopify.origins] });
  const mailbox = await connectGmail(runtime, google);
  const [shop] = shopify.shops;
  assert.ok(shop);
  // The actions below belong to both services, so one token has to cover both connections.
  const { token } = await tokenFor(runtime, mailbox, {
    allowedConnections: [mailbox, await connectShop(runtime, shop, "x")],
  });
  const form = { apiKey: shop.token, shopDomain: shop.domain };
  const scope = { allowedActions: [], blockedActions: [], allowedProxies: [], allowedConnections: [] };

  /** Each is sound as it stands. */
  const requests: [method: string, path: string, body: Record<string, unknown>][] = [
    ["POST", "/api/connections", { service: "shopify", connectionName: "y", authType: "api_key", fields: form }],
    ["POST", "/api/connect-requests", { service: "gmail", connectionName: "y" }],
    ["PUT", "/api/oauth/configs/feishu", { clientId: "x", clientSecret: "y", requestedScopes: ["z"] }],
    ["PATCH", `/api/connections/${mailbox}`, { connectionName: "z" }],
    ["POST", "/api/runtime-tokens", { name: "x", expiresInSeconds: 9, ...scope }],
  ];
  const actions: [id: string, input: Record<string, unknown>][] = [
    ["gmail.list_messages", { query: "in:inbox", detail: "ids", maxResults: 5, pageToken: "0" }],
    ["gmail.get_message", { messageId: "1000", format: "raw" }],
    ["gmail.modify_messages", { messageIds: ["1000"], addLabelIds: ["SPAM"] }],
    ["gmail.create_label", { name: "x" }],
    ["gmail.send_message", { raw: "VG86IGFAeC50ZXN0DQoNCkhp", threadId: "t1" }],
    ["shopify.graphql", { query: "query { shop { name } }", variables: {} }],
  ];
  const told: string[] = [];
  const check = (what: string, { status, code }: { status: number; code: string | undefined }): void => {
    if (status >= 500) told.push(`${what}: ${status} ${code}`);
  };
  for (const value of VALUES) {
    for (const [method, path, body] of requests) {
      for (const name of Object.keys(body)) {
        check(`${method} ${path} ${name}`, await runtime.admin(method, path, { ...body, [name]: value }));
      }
    }
    for (const [id, input] of actions) {
      for (const name of Object.keys(input)) {
        // The key differs for each action, field and value, as in "gmail.create_label name 0" for
        // null. With a shared key, a later call could be answered from an earlier one and its
        // value would go untested.
        const call = { token, key: `${id} ${name} ${VALUES.indexOf(value)}` };
        check(`${id} ${name}`, await runtime.execute(id, { ...input, [name]: value }, call));
      }
    }
  }
  // The byte in %ff is not valid UTF-8, so decodeURIComponent throws on it. %00 decodes to a NUL
  // character, and "constructor" is a name that plain objects inherit.
  for (const path of ["/api/connections/%ff", "/api/connect-requests/%00", "/api/providers/constructor", "/nowhere"]) {
    check(path, await runtime.admin("DELETE", path));
    check(path, await runtime.admin("GET", path));
  }
  assert.deepEqual(told, []);
});
