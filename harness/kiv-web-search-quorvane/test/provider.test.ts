/*
 * Checks the model-driven provider through the web runtime: who pays, what each failure advises,
 * and that an abort is heeded while a credential is awaited. A local server stands in for the
 * Messages API, and its list of visits shows what was really sent.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createLaunchEnvironmentSnapshot } from "@quorvane-ai/kiv-launch-environment";
import { WebRuntime } from "@quorvane-ai/kiv-web";
import { LocalSite, messagesSearchAnswer } from "@quorvane-ai/kiv-web/testing";
import { Context } from "@quorvane-ai/trellon";
import * as legacySearch from "../src/index.ts";

async function harness(settings: object, values: Record<string, string> = {}): Promise<Context> {
  const root = new Context();
  root.provide("launchEnvironment", createLaunchEnvironmentSnapshot([{ source: "process", values }]));
  await root.plugin(WebRuntime);
  await root.plugin(legacySearch, settings);
  return root;
}

/**
 * Has to run before the search, which looks up the conversation and the account as it starts. The
 * session needs append because the provider records its request there.
 */
function converseOn(root: Context, provider: string, resolveToken: () => Promise<string>): void {
  const session = { requestContext: () => ({ provider }), append() {} };
  root.provide("agents" as string, { currentInitiator: () => ({ session }) });
  root.provide("quorvaneAccount", { resolveToken });
}

const search = (root: Context, signal = new AbortController().signal) => root.web.search({ query: "tea" }, signal);

test("the account pays only for a conversation that it pays for", async () => {
  await using site = await LocalSite.start({
    "/messages": ({ response }) => response.end(JSON.stringify(messagesSearchAnswer([]))),
  });
  // Both rounds have a literal key, a stored key and a signed-in account at hand, so the
  // provider's id alone decides.
  for (const provider of ["quorvane-account", "another"]) {
    const root = await harness({ baseURL: site.origin, apiKey: "literal" }, { QUORVANE_API_KEY: "stored" });
    converseOn(root, provider, async () => "token");
    await search(root);
  }
  // Visits stand in the order of the loop. The account sends its token and no key, while the other
  // conversation sends the literal key in two headers and no token.
  assert.deepEqual(
    site.visits.map(({ request: { headers } }) => [
      headers["x-kiv-auth-token"],
      headers["x-api-key"],
      headers.authorization,
    ]),
    [
      ["token", undefined, undefined],
      [undefined, "literal", "Bearer literal"],
    ],
  );
});

test("each failure says what to correct", async () => {
  // This answer is valid JSON without any search block, which the fourth case needs.
  await using site = await LocalSite.start({ "/messages": ({ response }) => response.end('{"content":[]}') });
  const key = { QUORVANE_API_KEY: "stored-key" };
  // The third case sets the chat's address variable, which this provider doesn't read, so the
  // search still has no address. The last puts a name and password in the address and expects them
  // masked.
  const cases: [Record<string, string>, RegExp][] = [
    [{}, /has no API key for "QUORVANE_API_KEY"/],
    [{ QUORVANE_API_KEY: " " }, /credential resolution failed: .*is blank/],
    [{ ...key, QUORVANE_BASE_URL: site.origin }, /export QUORVANE_SEARCH_BASE_URL/],
    [{ ...key, QUORVANE_SEARCH_BASE_URL: site.origin }, /no web_search_tool_result blocks/],
    [
      { ...key, QUORVANE_SEARCH_BASE_URL: `${site.origin.replace("//", "//ann:hunter22@")}/no` },
      /HTTP 404\n\nThe web request used endpoint "http:\/\/\[redacted\]@.*separate from chat/,
    ],
  ];
  for (const [values, message] of cases) await assert.rejects(search(await harness({}, values)), { message });
  // Two of the five cases reach the server: the fourth, and the last with its 404. The others fail
  // before a request.
  assert.equal(site.visits.length, 2);
});

test("an abort ends the wait for a credential", async () => {
  const root = await harness({});
  const caller = new AbortController();
  // The promise never settles and asking for it triggers the abort, so the search can end through
  // the signal alone.
  converseOn(root, "quorvane-account", () => new Promise(() => caller.abort()));
  await assert.rejects(search(root, caller.signal), { code: "WEB_ABORTED" });
});
