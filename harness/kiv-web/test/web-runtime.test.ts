/*
 * Checks how a provider is chosen for a search and how long a registration lasts. The tests
 * register stub providers in a fresh `Context`; a stub answers with its own id as `content`, which
 * shows who served. The first test goes through a table of configurations, the second follows one
 * provider through the life of a plugin.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Context } from "@quorvane-ai/trellon";
import { WebRuntime, type WebSearchProvider } from "../src/index.ts";

const { signal } = new AbortController();

/** Those whose id begins with "off" are unavailable. */
const provider = (id: string): WebSearchProvider => ({
  id,
  available: () => !id.startsWith("off"),
  search: async () => ({ sources: [], content: id, truncated: false }),
});

test("the configured provider serves, or else the only usable one", async () => {
  const cases: [configured: string, ids: string[], outcome: string | RegExp][] = [
    ["", ["off", "x"], "x"],
    ["z", ["x", "z"], "z"],
    ["", ["off"], /^WEB_PROVIDER_UNAVAILABLE /],
    ["", ["x", "off", "z"], /^WEB_PROVIDER_AMBIGUOUS .*registered \(x, z\); configure/],
    ["z", ["x"], /^WEB_PROVIDER_CONFIGURED_MISSING /],
    ["off", ["x", "off"], /^WEB_PROVIDER_CONFIGURED_UNAVAILABLE /],
  ];
  for (const [searchProvider, ids, outcome] of cases) {
    const root = new Context();
    await root.plugin(WebRuntime, { searchProvider });
    for (const id of ids) root.web.registerSearchProvider(provider(id));
    // Answers and errors both become one text, so a single table can hold them: the id of the
    // provider that served, or the code and message of the failure.
    const said = await root.web.search({ query: "q" }, signal).then(
      ({ content = "" }) => content,
      ({ code, message }) => `${code} ${message}`,
    );
    if (typeof outcome === "string") assert.equal(said, outcome);
    else assert.match(said, outcome);
  }
});

test("a provider holds its id until its plugin leaves, whatever a listener throws", async () => {
  const root = new Context();
  await root.plugin(WebRuntime);
  let changes = 0;
  // Added before the counting listener, so that the count also proves that a failure doesn't stop
  // those behind it.
  root.on("web/providers-changed", () => assert.fail("a broken listener"));
  root.on("web/providers-changed", () => void (changes += 1));
  const apply = (ctx: Context): void => void ctx.web.registerSearchProvider(provider("a"));
  const guest = root.plugin({ name: "guest", inject: ["web"], apply });
  await guest;

  assert.throws(() => root.web.registerSearchProvider(provider("a")), { code: "WEB_DUPLICATE_PROVIDER" });
  // The same id is no duplicate here, as fetch providers have their own registry.
  root.web.registerFetchProvider({ id: "a", available: () => true, fetch: () => assert.fail() });
  await guest.dispose();
  // The guest's registration, the fetch provider's, and the guest's departure. The refused
  // duplicate announced nothing.
  assert.equal(changes, 3);
  await assert.rejects(root.web.search({ query: "q" }, signal), { code: "WEB_PROVIDER_UNAVAILABLE" });
});
