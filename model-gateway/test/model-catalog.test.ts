/*
 * Checks which models a client may use according to the provider's own listing, and what happens
 * when that listing is late, broken or refused. Most tests pair a catalog with a provider behind
 * the gate, and both read the same catalog. The test server counts model calls in `requests` and
 * listing calls in `otherRequests`, so a test can tell whether a call was stopped before it
 * reached the model. Further tests cover the listing request, the override check and the modules
 * that the gateway loads.
 */
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { test } from "node:test";
import { promisify } from "node:util";
import { type ModelServer, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { withListedModelGate } from "../src/listing/listed-model-gate.ts";
import { requestModelListing } from "../src/listing/listing-request.ts";
import {
  type CatalogOptions,
  QuorvaneAccountModelCatalog,
  QuorvaneApiKeyModelCatalog,
  type QuorvaneModelCatalog,
} from "../src/listing/model-catalog.ts";
import { overrideProblem } from "../src/listing/model-override.ts";
import { quorvaneMessagesProvider } from "../src/providers/quorvane-messages/provider.ts";

const meta = { workspace_id: "ws", assignment_id: "as", role_id: "role", run_id: "run", purpose: "run" };
const HELLO = { meta, messages: [{ role: "user" as const, content: "Hello" }] };

const row = (id: string, min_version?: string) => ({
  id,
  api_capabilities: { anthropic_messages: {} },
  max_output_tokens: 8192,
  ...(min_version !== undefined && { client_requirements: { kiv: { min_version } } }),
});
/**
 * Seen from client 0.2.2-rc.4: "fit" is allowed, while "future" is not, since a prerelease sorts
 * before its release. "odd" has a requirement that isn't a version. "unknown" has no requirement,
 * just like "quorvane-1", but this client doesn't support it.
 */
const models = [row("quorvane-1"), row("fit", "0.2.0"), row("future", "0.2.2"), row("unknown"), row("odd", "latest")];

function catalogAt(server: ModelServer, options: Partial<CatalogOptions> = {}, apiKey = () => server.apiKey) {
  return new QuorvaneApiKeyModelCatalog({ baseUrl: server.baseURL, clientVersion: "0.2.2-rc.4", apiKey, ...options });
}

/**
 * Provider and gate get the same catalog, so one listing serves both the check and the token
 * limit.
 */
function gated({ baseURL: baseUrl, apiKey: key }: ModelServer, catalog: QuorvaneModelCatalog, model: string) {
  const ref = { provider: "quorvane", model };
  const provider = quorvaneMessagesProvider({ ref, baseUrl, catalog, credential: () => ({ kind: "api-key", key }) });
  return withListedModelGate(provider, catalog, model);
}

test("a model that this client may not use is neither offered nor asked", async () => {
  await using server = await startModelServer({ models });
  const problems: string[] = [];
  const catalog = catalogAt(server, { onProblem: (problem) => problems.push(problem) });
  const offered = await gated(server, catalog, "fit").listModels?.();
  assert.deepEqual(
    offered,
    ["quorvane-1", "fit"].map((id) => ({ id, owned_by: "quorvane" })),
  );
  // Refused from the listing alone, with both versions in the details so that a caller can say
  // which update is needed.
  await assert.rejects(gated(server, catalog, "future").complete(HELLO), {
    code: "invalid_input",
    message: /^Quorvane 官方的 future 要更新版的Plenvaro才能用（要求 0\.2\.2 或更新，现在是 0\.2\.2-rc\.4）/,
    details: {
      source: "quorvane",
      reason: "client_upgrade_required",
      required_version: "0.2.2",
      client_version: "0.2.2-rc.4",
    },
  });
  // Another catalog with its own token and its own source name; the message and the details follow
  // it.
  const account = new QuorvaneAccountModelCatalog({ baseUrl: server.baseURL, resolveToken: () => server.accountToken });
  await assert.rejects(gated(server, account, "unknown").complete(HELLO), {
    message: /^Quorvane 账号里的 unknown 这一版Plenvaro还不支持/,
    details: { source: "quorvane_account", reason: "model_unsupported" },
  });
  assert.deepEqual(problems, ['model "odd" declares an unreadable client requirement']);
  // No model was called. The two listing requests are one per catalog: the first catalog was used
  // twice but fetched once.
  assert.deepEqual([server.requests.length, server.otherRequests.length], [0, 2]);
});

test("a model is asked for no more than it can write", async () => {
  await using server = await startModelServer({ models, otherwise: { text: "ok" } });
  const provider = gated(server, catalogAt(server), "fit");
  // The listing allows "fit" 8192 tokens. 32,000 is cut to that, 4000 stays, and a request without
  // a limit gets the full 8192.
  for (const max_output_tokens of [32_000, 4000, undefined]) await provider.complete({ ...HELLO, max_output_tokens });
  assert.deepEqual(
    server.requests.map(({ body }) => body.max_tokens),
    [8192, 4000, 8192],
  );
});

test("a listing that fails stops no call, and is asked for again after a pause", async () => {
  // The server starts without models, so the first listing has no entry and counts as failed.
  await using server = await startModelServer({ otherwise: { text: "ok" } });
  let now = 0;
  const problems: string[] = [];
  const provider = gated(
    server,
    catalogAt(server, { now: () => now, onProblem: (problem) => problems.push(problem) }),
    "future",
  );
  await provider.complete(HELLO);
  // The listing would now refuse "future". The next call still goes through, which shows that the
  // catalog doesn't ask again at once.
  server.models = models;
  await provider.complete(HELLO);
  assert.deepEqual(problems, ["Quorvane model listing contains no model entry"]);
  // The clock moves only here. After a minute the catalog asks again, gets the real listing, and
  // the gate refuses the model.
  now += 60_000;
  await assert.rejects(provider.complete(HELLO), { code: "invalid_input" });
});

test("without a key nothing is fetched, and another key doesn't inherit a listing", async () => {
  await using server = await startModelServer({ models });
  // The catalog reads the key through a closure, so the test can change it under one and the same
  // catalog.
  let key = "";
  const catalog = catalogAt(server, {}, () => key);
  // The elements are evaluated from left to right, so the requests are looked at after the listing
  // call is done.
  assert.deepEqual([await gated(server, catalog, "fit").listModels?.(), server.otherRequests], [[], []]);
  key = server.apiKey;
  assert.ok((await catalog.view()).listing);
  key = "another";
  // The server rejects this key. The listing fetched under the former key must not show through,
  // since another account may have other models.
  assert.equal((await catalog.view()).listing, undefined);
});

test("a call that is stopped leaves the listing to the others", async () => {
  await using server = await startModelServer({ models, otherwise: { text: "ok" } });
  const stop = new AbortController();
  const provider = gated(
    server,
    catalogAt(server, { fetch: (url, init) => fetch(url, init).finally(() => stop.abort()) }),
    "fit",
  );
  const patient = provider.complete(HELLO);
  await assert.rejects(provider.complete({ ...HELLO, signal: stop.signal }), { name: "AbortError" });
  await patient;
  // Both calls shared one listing request, and only the patient one went on to the model.
  assert.deepEqual([server.requests.length, server.otherRequests.length], [1, 1]);
});

test("a failed listing request has a code", async () => {
  await using server = await startModelServer({ models });
  const url = `${server.baseURL}/models`;
  // An aborted signal alone doesn't tell who aborted it. The callback decides between ABORTED and
  // TIMEOUT.
  const ask = (signal: AbortSignal, timedOut = false) =>
    requestModelListing(url, "wrong", fetch, signal, () => timedOut);
  await assert.rejects(ask(new AbortController().signal), {
    name: "AccountModelListingError",
    code: "HTTP_401",
    status: 401,
  });
  await assert.rejects(ask(AbortSignal.abort()), { code: "ABORTED" });
  await assert.rejects(ask(AbortSignal.abort(), true), {
    code: "TIMEOUT",
    message: `Quorvane model listing request to ${url} timed out`,
  });
});

test("an override is refused for its first fault", () => {
  // The first entry has two faults, and only the one in `name` is reported. An override without a
  // fault gives undefined.
  assert.deepEqual(
    [
      { name: "", vision: 1 },
      { vision: "yes" },
      { maxTokens: 1.5 },
      { contextWindow: 0 },
      { name: "a", maxTokens: 1 },
    ].map(overrideProblem),
    [
      "name must be a non-empty string",
      "vision must be a boolean",
      "maxTokens must be a positive integer",
      "contextWindow must be a positive integer",
      undefined,
    ],
  );
});

test("the gateway loads neither the plugin framework nor the multi-provider client", async () => {
  // Runs in a child process, because this one has already loaded the tests' own imports. The
  // import must be dynamic: a static one would be loaded before the hook is registered. The hook
  // prints each module's URL and passes it on.
  const script = `
    import { registerHooks } from "node:module";
    registerHooks({ load: (url, context, next) => (console.log(url), next(url, context)) });
    await import(${JSON.stringify(import.meta.resolve("../src/index.ts"))});`;
  const { stdout } = await promisify(execFile)(process.execPath, ["--input-type=module", "--eval", script]);
  // Proves that the hook printed something. Without it, the next check would also pass on empty
  // output.
  assert.match(stdout, /kiv-llm-quorvane\/src\/listing\.ts/);
  assert.doesNotMatch(stdout, /\/(?:trellon|plaxen|kiv-llm-client)\//);
});
