/*
 * Runs the plugin against a local HTTP server, to show which credential reaches which address and
 * what a failure tells the user. The last test skips the network and asks the readiness check
 * about sources made by hand. Each search builds its own context, so what differs between two
 * calls is what the test passes in and what the site serves.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createLaunchEnvironmentSnapshot } from "@quorvane-ai/kiv-launch-environment";
import { WebRuntime } from "@quorvane-ai/kiv-web";
import { LocalSite, strictService } from "@quorvane-ai/kiv-web/testing";
import { Context } from "@quorvane-ai/trellon";
import { type CredentialSource, isQuorvaneWebAuthReady } from "../src/auth/index.ts";
import * as webApi from "../src/index.ts";

/**
 * The null date is legal and doesn't appear in the expected result.
 */
const HIT = { url: "https://a.example/", title: "A", snippet: "", date: null };

/**
 * Environment and account are provided before the plugins load. Values come from the argument, not
 * from the process that runs the tests.
 */
async function searchWith(settings: object, values: Record<string, string>, account?: object) {
  const root = new Context();
  root.provide("launchEnvironment", createLaunchEnvironmentSnapshot([{ source: "process", values }]));
  if (account) root.provide("quorvaneAccount", account);
  await root.plugin(WebRuntime);
  await root.plugin(webApi, settings);
  return root.web.search({ query: "tea" }, new AbortController().signal);
}

/**
 * The headers are what the service insists on, so a search with another credential is refused.
 */
const service = (headers: Record<string, string>, results: unknown) =>
  strictService({ method: "POST", headers, required: { query: { is: "tea" }, max_results: "number" } }, { results });

test("an endpoint of its own gets its own key and never the conversation's", async () => {
  await using site = await LocalSite.start({ "/web/search": service({ "x-api-key": "search-key" }, [HIT]) });
  // Three different values show which key was sent: the service accepts search-key and nothing
  // else.
  const keys = { QUORVANE_API_KEY: "chat-key", SEARCH_KEY: "search-key", WRONG_KEY: "wrong-key" };
  const own = (searchApiKeyEnv: string) => searchWith({ searchBaseURL: `${site.origin}/`, searchApiKeyEnv }, keys);
  await assert.rejects(own(""), /did not send the request/);
  await assert.rejects(own("UNSET"), { code: "WEB_PROVIDER_CREDENTIAL_MISSING", message: /export UNSET/ });
  // Both failures above came before any request was made.
  assert.equal(site.visits.length, 0);
  assert.deepEqual(await own("SEARCH_KEY"), { sources: [{ url: HIT.url, title: "A" }], truncated: false });
  // A refused key is masked in the message, while the endpoint stays readable.
  await assert.rejects(own("WRONG_KEY"), /HTTP 401: wrong x-api-key \[redacted\]\n\nThe web request used endpoint/);

  // In the first case a good hit stands beside one with an undefined date, and the whole answer
  // fails. The last case isn't a list at all.
  for (const results of [[HIT, { ...HIT, date: undefined }], [{ ...HIT, url: "" }], "none"]) {
    site.pages.set("/web/search", service({}, results));
    await assert.rejects(own("SEARCH_KEY"), { code: "WEB_PROVIDER_ERROR", message: /invalid answer/ });
  }
});

test("without a key the account pays, and hears of a refused token", async () => {
  await using site = await LocalSite.start({ "/web/search": service({ "x-kiv-auth-token": "good-token" }, [HIT]) });
  const rejected: string[] = [];
  // The base has a path, yet the site serves /web/search at its root, so this also checks that the
  // path is dropped.
  const signedIn = (token: string, base = `${site.origin}/v1`) =>
    searchWith(
      {},
      { QUORVANE_BASE_URL: base },
      { resolveToken: async () => token, rejectToken: (refused: string) => void rejected.push(refused) },
    );
  assert.equal((await signedIn("good-token")).sources.length, 1);
  await assert.rejects(signedIn("stale-token"), /HTTP 401[^]*derives this endpoint/);
  // The list holds the stale token alone: the accepted one before it was not reported.
  assert.deepEqual(rejected, ["stale-token"]);
  // The account's options reject this scheme, so the search ends with the provider's settings as
  // the cause and not with a network error.
  await assert.rejects(
    signedIn("good-token", "ftp://x"),
    /account model provider, and that provider's settings do not/,
  );
  await assert.rejects(signedIn("good-token", ""), /no address; guide the user to export QUORVANE_BASE_URL/);
});

test("readiness walks the sources in order and stops at a broken one", async () => {
  // Takes the token resolver as its argument, so a case can give no token or fail while giving
  // one.
  const account = (resolveToken: () => Promise<undefined>): CredentialSource => ({
    kind: "account",
    baseURL: "",
    account: { resolveToken, rejectToken() {} },
  });
  const key = (value: string): CredentialSource => ({ kind: "api-key", baseURL: "", key: { kind: "literal", value } });
  // In the first case an account without a token is passed over and the walk goes on to the key
  // "k". In the second the resolver throws, and in the third the source is misconfigured: both
  // give false although a usable key follows.
  const cases: [CredentialSource[], boolean][] = [
    [[account(async () => undefined), key(""), key("k")], true],
    [[account(async () => assert.fail("unreadable")), key("k")], false],
    [[{ kind: "misconfigured", message: "" }, key("k")], false],
    [[key("")], false],
  ];
  for (const [sources, ready] of cases) assert.equal(await isQuorvaneWebAuthReady(sources, "/x"), ready);
});
