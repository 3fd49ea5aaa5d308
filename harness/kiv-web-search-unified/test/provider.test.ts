/*
 * Runs the plugin from its settings to its merged answer against sites on this machine. The search
 * tests apply it to a bare object and catch the provider that it registers, while the health route
 * test uses a real context with a small web server. Further tests call the breaker and the request
 * check directly.
 */
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { WebRuntime } from "@quorvane-ai/kiv-web";
import { LocalSite, type Page } from "@quorvane-ai/kiv-web/testing";
import { Context } from "@quorvane-ai/trellon";
import { backendHealth, recordHealth } from "../src/health.ts";
import * as unified from "../src/index.ts";
import { startBackendStandIns } from "../src/testing/index.ts";

const { signal } = new AbortController();
const HIT = { url: "https://a.example/", title: "A", snippet: "About tea" };
const broken: Page = ({ response }) => response.writeHead(500).end("down; token=abcdef");

// The health records belong to the module, not to a provider, so one test's failures would
// otherwise cool backends in the next.
beforeEach(() => backendHealth.clear());

/** Applies the plugin as a program without a harness does. */
function bareProvider(settings: unified.UnifiedSearchSettings): unified.UnifiedSearchProvider {
  let registered: unknown;
  const registerSearchProvider = (provider: unknown) => {
    registered = provider;
    return () => {};
  };
  // The empty inject never mounts the health route. The provider is registered before apply
  // returns, so it can be returned at once.
  unified.apply({ inject() {}, get: () => undefined, web: { registerSearchProvider } }, settings);
  return registered as unified.UnifiedSearchProvider;
}

test("the keyless backends search without a harness, and only whole answers are cached", async () => {
  // Exa's hit has no snippet, so the snippet must come from another backend's copy of it. The
  // script address must not reach the answer.
  await using standIns = await startBackendStandIns((id) => [
    id === "exa" ? { ...HIT, snippet: "" } : HIT,
    { ...HIT, url: "javascript:alert(1)" },
  ]);
  const { site } = standIns;
  const provider = bareProvider({ backends: { ...standIns.backends, searxng: {} }, historyEnabled: true });
  const healthy = site.pages.get("/duckduckgo") ?? broken;
  // The first round lacks one backend and isn't cached. The second is whole and is cached, so the
  // third never meets the broken page and adds no history entry. That leaves two entries, newest
  // first.
  for (const page of [broken, healthy, broken]) {
    site.pages.set("/duckduckgo", page);
    assert.deepEqual(await provider.search({ query: "tea" }, signal), { sources: [HIT], truncated: false });
  }
  assert.deepEqual(
    provider.history?.list().map(({ backendsOk, backendsTotal }) => `${backendsOk} of ${backendsTotal}`),
    ["3 of 3", "2 of 3"],
  );
  assert.equal(bareProvider({ enabledBackends: ["searxng", "unknown"] }).available(), false);
});

test("when no backend answers, the search fails with each one's reason", async () => {
  // This page never answers, so the search has to run into its timeout of 30 ms.
  await using site = await LocalSite.start({ "/": () => {} });
  const provider = bareProvider({
    enabledBackends: ["searxng", "brave"],
    backends: { searxng: { endpoint: site.origin } },
    backendTimeoutMs: 30,
    breaker: { threshold: 1 },
  });
  // With a threshold of 1, the first search's failures open both breakers, so the second search
  // asks nobody and reports the cooling instead.
  const reasons = [
    /searxng search timed out after 30 ms; brave .*export BRAVE_API_KEY/,
    /searxng is cooling.*brave is cooling/,
  ];
  for (const message of reasons) {
    await assert.rejects(provider.search({ query: "tea" }, signal), { code: "WEB_PROVIDER_ERROR", message });
  }
  // A count of 1 after two searches shows that the second one didn't reach the backends.
  assert.ok(unified.healthObservations().every(({ cooled, failCount }) => cooled && failCount === 1));
});

test("a caller's abort isn't held against a backend", async () => {
  const caller = new AbortController();
  // The abort comes while the backend's request is still open.
  await using site = await LocalSite.start({ "/": () => caller.abort() });
  const provider = bareProvider({ enabledBackends: ["searxng"], backends: { searxng: { endpoint: site.origin } } });
  await assert.rejects(provider.search({ query: "tea" }, caller.signal), { code: "WEB_ABORTED" });
  assert.equal(backendHealth.size, 0);
});

test("the breaker opens at its threshold, and one success closes it", () => {
  // The index serves as the clock. The third failure, at 2, opens the breaker until 102, and the
  // fourth moves that to 103. The success at 4 resets it, so the failure at 5 counts as a first
  // one. A threshold of 0 therefore doesn't open it at the first failure.
  const cooledUntil = [false, false, false, false, true, false].map((ok, at) => {
    recordHealth("exa", { ok, at, ms: 1 }, { threshold: 0, cooldownMs: 100 });
    return backendHealth.get("exa")?.cooledUntil;
  });
  assert.deepEqual(cooledUntil, [0, 0, 102, 103, 0, 0]);
});

test("the health route reports without secrets, and leaves with the plugin", async () => {
  await using site = await LocalSite.start({ "/searxng": broken });
  const root = new Context();
  // Routes become pages of the same site that plays the broken backend, and the returned function
  // removes them again.
  root.provide("webServer", {
    register({ path, handler }: { path: string; handler: (...exchange: unknown[]) => void }) {
      site.pages.set(path, ({ request, response }) => handler(request, response));
      return () => site.pages.delete(path);
    },
  });
  await root.plugin(WebRuntime);
  const backends = { searxng: { endpoint: `${site.origin}/searxng` } };
  const plugin = root.plugin(unified, { enabledBackends: ["searxng", "brave"], backends });
  await plugin;
  // This search has to fail first, since it leaves the error that the report shows.
  await assert.rejects(root.web.search({ query: "tea" }, signal));

  const address = `${site.origin}/api/unified-search/health`;
  const report = JSON.parse(await (await fetch(address)).text());
  // The report lists all ten backends, not just the two enabled ones, of which only searxng is
  // keyless.
  assert.deepEqual([report.enabled, report.keyless, report.backends.length], [2, 1, 10]);
  const lastError = "searxng search failed: HTTP 500: down; token=[redacted]";
  // A backend that was never asked has null for reachable, while false means that it failed.
  assert.deepEqual(report.backends.slice(2, 4), [
    { id: "duckduckgo", enabled: false, keyless: true, reachable: null, lastOk: null, lastError: null },
    { id: "searxng", enabled: true, keyless: true, reachable: false, lastOk: null, lastError },
  ]);
  assert.equal((await fetch(address, { method: "POST" })).status, 405);
  // Disposing runs the function that register returned, so the route's page is gone.
  await plugin.dispose();
  assert.equal((await fetch(address)).status, 404);
});

test("only a local page of the same origin is trusted", () => {
  // The host is checked first and in lower case only, so "LOCALHOST" fails whatever else is sent.
  // URL parsing drops port 80 from an http origin, so its host no longer equals "localhost:80".
  const cases = [
    [{ host: "127.0.0.1:3000" }, "trusted"],
    [{ host: "[::1]:3000", origin: "http://[::1]:3000" }, "trusted"],
    [{ host: "LOCALHOST", "sec-fetch-site": "none" }, "untrusted host"],
    [{ host: "localhost.example.com" }, "untrusted host"],
    [{ host: "localhost", "sec-fetch-site": "cross-site" }, "cross-site request"],
    [{ host: "localhost:80", origin: "http://localhost:80" }, "cross-origin request"],
    [{ host: "localhost", origin: "null" }, "invalid origin"],
  ] as const;
  for (const [headers, verdict] of cases) assert.equal(unified.checkRequestTrust(headers), verdict);
});
