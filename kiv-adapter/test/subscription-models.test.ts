/*
 * Calls the catalogue, the settings reader and the payload editor directly, with no server and no
 * records. The catalogue must therefore come from the client's built-in models, and the other two
 * are plain functions of their input.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { SUBSCRIPTION_CHAT_PROVIDER, subscriptionCatalog, subscriptionSettingsFrom } from "../src/index.ts";
import { withCodexWebSearch } from "../src/subscription/search-request.ts";

test("only the subscription has a catalogue, and it needs no sign-in", async () => {
  assert.deepEqual(await subscriptionCatalog("anthropic"), []);
  const [best] = await subscriptionCatalog(SUBSCRIPTION_CHAT_PROVIDER);
  assert.ok(best?.vision && best.efforts?.includes("high"));
});

test("the subscription is unavailable unless every setting is there", () => {
  const env = {
    PLENVARO_CHATGPT_BASE_URL: "https://a.example/api",
    PLENVARO_CHATGPT_AUTHORIZE_URL: "https://a.example/authorize",
    PLENVARO_CHATGPT_TOKEN_URL: "https://a.example/token",
    PLENVARO_CHATGPT_REDIRECT_URI: "http://localhost:1455/back",
    PLENVARO_CHATGPT_CLIENT_ID: "client",
  };
  assert.equal(subscriptionSettingsFrom(env)?.tokenUrl, "https://a.example/token");
  // Each setting in turn becomes a space, which trimming empties, so a single blank one makes the
  // whole result undefined.
  for (const name of Object.keys(env)) assert.equal(subscriptionSettingsFrom({ ...env, [name]: " " }), undefined, name);
});

test("the search tool joins what a request has", () => {
  // Null leaves `external_web_access` out, and without `userLocation` the market isn't sent, so
  // only the type remains.
  const tool = { externalWebAccess: null, includeSources: true };
  assert.deepEqual(withCodexWebSearch({ tools: [1], include: ["a"] }, { tool, market: "DE" }), {
    tools: [1, { type: "web_search" }],
    include: ["a", "web_search_call.action.sources"],
  });
  // An array is no JSON object, so there is no request to extend.
  assert.equal(withCodexWebSearch([]), undefined);
});
