/*
 * Checks what comes before a first call: entering a key, signing in, finding a key file, listing
 * the providers that can be configured, and asking an endpoint for its models. Most tests mount
 * the plugin with `runtimeWith` and then use the services on its root, while the last one feeds
 * plain data to the listing readers. Credential files live in temporary directories that are
 * removed when their test ends. Answers come from a local server or, in one test, from a replaced
 * `fetch`.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { join, relative } from "node:path";
import { test } from "node:test";
import { AuthorizationService } from "@quorvane-ai/kiv-authorization";
import LocalCredentialProvider from "@quorvane-ai/kiv-credentials-local";
import type { OAuthMethod, SignInEvent } from "@quorvane-ai/kiv-llm-client";
import { startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import { recordKeyFor } from "../src/index.ts";
import { authContextFrom } from "../src/setup/auth-context.ts";
import { readGeminiListing, readListing } from "../src/setup/model-listing.ts";
import { registerOmniFlows } from "../src/setup/sign-in.ts";
import { ask, runtimeWith, said } from "./omni-runtime.ts";

test("a key that a person enters is stored, and wins over the provider's variable", async (t) => {
  await using home = await mkdtempDisposable(join(tmpdir(), "kiv-omni-"));
  await using server = await startModelServer({ otherwise: { text: "Hello." } });
  // The variable holds a key that the server doesn't accept. The first call must therefore fail
  // with "AUTH", and the later one can only succeed with the stored key.
  const { root, fiber } = await runtimeWith(t, { openai: { baseURL: server.baseURL } }, { OPENAI_API_KEY: "outdated" });
  await root.plugin(AuthorizationService);
  const prompts: string[] = [];
  const signIn = () =>
    root.authorization.authorize(recordKeyFor("openai"), {
      notify: () => undefined,
      prompt: async ({ kind }) => {
        prompts.push(kind);
        return server.apiKey;
      },
    });
  const call = () => ask(root, { provider: "openai", model: "gpt-4.1", messages: [said("user", "Hi")] });

  assert.equal((await call()).failure?.code, "AUTH");
  // The authorization service is mounted but no credential store is yet. The sign-in reports this
  // as a result and doesn't throw.
  assert.match(JSON.stringify(await signIn()), /"failed".*"NO_CREDENTIAL_STORE"/);
  await root.plugin(LocalCredentialProvider, { filename: join(home.path, "credentials.yml"), watch: false });
  // The elements are evaluated in order, so the call runs after the key is stored. Two sign-ins
  // left a single "secret" in `prompts`: the one that failed ended before it asked the person for
  // a key.
  assert.deepEqual([await signIn(), prompts, (await call()).kind], [{ kind: "authorized" }, ["secret"], "stop"]);

  // The subscription has no settings here.
  const offered = root.authorization.list().map(({ key }) => key);
  assert.deepEqual(offered, ["anthropic", "openai-chat", "openai", "azure-openai", "google"].map(recordKeyFor));
  // The authorization service outlives the plugin, so disposing the plugin has to take its sign-in
  // flows back out.
  await fiber.dispose();
  assert.deepEqual(root.authorization.list(), []);
});

test("a sign-in's notices and questions reach the person, and a provider without a usable id offers none", async (t) => {
  await using home = await mkdtempDisposable(join(tmpdir(), "kiv-omni-"));
  const { root, warnings } = await runtimeWith(t, {});
  await root.plugin(AuthorizationService);
  await root.plugin(LocalCredentialProvider, { filename: join(home.path, "credentials.yml"), watch: false });
  const oauth: OAuthMethod = {
    name: "Account",
    // This login sends notices of several kinds, then returns the person's choice as the access
    // token. The stored record thus shows which answer came back.
    async login(session) {
      session.notify({
        type: "info",
        message: "Read this.",
        links: [{ url: "https://a.test" }, { url: "https://b.test" }],
      });
      session.notify({ type: "device-code", verificationUri: "https://c.test", userCode: "AB-12" });
      // The cast lets through a type that the union doesn't have. The person should see the
      // general "Signing in…" notice for it, and the login should go on.
      session.notify({ type: "novel" } as unknown as SignInEvent);
      const access = await session.prompt({
        type: "select",
        message: "Where?",
        options: [{ id: "eu", label: "Europe" }],
      });
      return { type: "oauth", access, refresh: "r", expires: 1 };
    },
    refresh: async (credential) => credential,
  };
  // Both providers offer the same sign-in, so the id alone decides that one is left out with a
  // warning.
  const providers = ["no/segment", "device"].map((id) => ({ id, name: id, models: [], oauth }));
  await root.inject(["authorization"], (ctx) => registerOmniFlows(ctx, authContextFrom(ctx), providers));
  assert.match(warnings.join("\n"), /^llm-omni: catalog provider "no\/segment" cannot address a credential record.*$/);

  const seen: unknown[] = [];
  await root.authorization.authorize(recordKeyFor("device"), {
    notify: (notice) => void seen.push(notice),
    // The comma expression records the request and then answers with "eu", the id of the only
    // option.
    prompt: async (request) => (seen.push(request), "eu"),
  });
  // Of the two links in the first notice only the first is passed on. The user code arrives as
  // `code`, and an option's `id` as its `value`.
  assert.deepEqual(seen, [
    { message: "Read this.", url: "https://a.test" },
    { message: "Enter this code on the verification page to finish signing in.", url: "https://c.test", code: "AB-12" },
    { message: "Signing in…" },
    { kind: "select", message: "Where?", options: [{ value: "eu", label: "Europe" }] },
  ]);
  assert.partialDeepStrictEqual(await root.credentials.readRecord(recordKeyFor("device")), {
    payload: { access: "eu" },
  });
});

test("a credential file may be named from the home directory", async (t) => {
  await using home = await mkdtempDisposable(join(tmpdir(), "kiv-omni-"));
  // An empty file is enough, because the test is about whether it exists and not about what it
  // holds.
  await writeFile(join(home.path, "key"), "");
  const auth = authContextFrom((await runtimeWith(t, {})).root);
  // The temporary directory is written as a path from the home directory, so the test needs no
  // file in the real home. With a home of /home/u and a directory /tmp/x this gives ~/../../tmp/x.
  const fromHome = `~/${relative(homedir(), home.path)}`;
  // Node's file functions refuse a path with a null character by an error. The answer must still
  // be false, as it is for a file that doesn't exist.
  const paths = [`${fromHome}/key`, join(home.path, "key"), `${fromHome}/none`, "\0"];
  assert.deepEqual(await Promise.all(paths.map((path) => auth.fileExists(path))), [true, true, false, false]);
});

test("the directory keeps the catalog's order, and tells what is wrong", async (t) => {
  const { root } = await runtimeWith(t, {
    mine: { api: "odd" },
    "azure-openai": { displayName: "Office" },
    "openai-codex": {},
  });
  const entries = root.llm.listConfigurableProviders();
  // A plus sign marks an entry that the configuration declares itself. Such an entry comes after
  // the catalog's, while a catalog provider with a new display name keeps its place: "Office"
  // stands fourth, where azure-openai belongs.
  assert.equal(
    entries.map(({ displayName, declared }) => (declared ? `+${displayName}` : displayName)).join(),
    "anthropic,openai-chat,openai,Office,ChatGPT,google,+mine",
  );
  assert.deepEqual(entries[0], {
    provider: "anthropic",
    displayName: "anthropic",
    settingsNs: "llm-omni",
    settingsPath: ["providers", "anthropic"],
    declared: false,
    defaultBaseURL: "https://api.anthropic.com",
    nativeAuth: { env: ["ANTHROPIC_API_KEY"], oauth: false },
  });
  // The fourth entry has no default address, so its error asks for a `baseURL`. The fifth points
  // to the subscription setting instead.
  assert.equal(entries[3]?.defaultBaseURL, undefined);
  assert.match(entries[3]?.error ?? "", /has no address; set its baseURL, such as https:\/\/{resource}/);
  assert.match(entries[4]?.error ?? "", /has no address; set llm-omni.subscription/);
});

test("an endpoint is asked for its models in the manner of its protocol", async (t) => {
  await using server = await startModelServer({ models: ["a"] });
  const { llm } = (await runtimeWith(t, {})).root;
  const probe = (protocol: string, path: string, apiKey?: string) =>
    llm.discoverModels("llm-omni", { baseURL: server.origin + path, protocol, apiKey });
  for (const [protocol, path] of [
    ["openai-responses", "/v1"],
    ["anthropic-messages", "/v1/"],
    ["google-generative-ai", "/v1beta"],
  ] as const) {
    // The key is passed with a space before it and a newline after it, as a paste may leave them,
    // and the server must still accept it. The last argument names the protocol when the assertion
    // fails.
    assert.partialDeepStrictEqual(await probe(protocol, path, ` ${server.apiKey}\n`), [{ id: "a" }], protocol);
  }
  // Three failures are told apart. A blank key is refused as an invalid credential, a call without
  // a key reports the server's 401, and the server's message about a wrong key is shown with the
  // key redacted.
  await assert.rejects(probe("openai-responses", "/v1", " "), { code: "INVALID_CREDENTIAL", message: /is blank/ });
  await assert.rejects(probe("openai-responses", "/v1"), { code: "DISCOVERY_FAILED", message: /HTTP 401.*none/ });
  await assert.rejects(probe("openai-responses", "/v1", "sk-the-wrong-key"), { message: /provided: \[redacted\]/ });
});

test("a listing that is too long is left unread", async (t) => {
  const { llm } = (await runtimeWith(t, {})).root;
  // The first answer declares a length that is too large, so it is refused before any read. The
  // second declares none and has to be counted: at 1 MiB a chunk, eight chunks are still accepted
  // and the ninth goes over the limit.
  for (const [headers, expectedPulls] of [
    [{ "content-length": "99999999" }, 0],
    [{}, 9],
  ] as const) {
    const seen = { pulls: 0, isCancelled: false };
    // With a high water mark of 0 the stream doesn't fill a buffer ahead of its reader. `pulls`
    // therefore counts real reads, and stays 0 if the body is never touched.
    const endless = new ReadableStream<Uint8Array>(
      {
        pull(controller) {
          seen.pulls += 1;
          controller.enqueue(new Uint8Array(1024 ** 2));
        },
        cancel: () => void (seen.isCancelled = true),
      },
      { highWaterMark: 0 },
    );
    t.mock.method(globalThis, "fetch", async () => new Response(endless, { headers }));
    await assert.rejects(
      llm.discoverModels("llm-omni", { baseURL: "http://127.0.0.1:1" }),
      /models answered with more/,
    );
    // The body must be cancelled in both cases, even when nothing of it was read.
    assert.deepEqual(seen, { pulls: expectedPulls, isCancelled: true });
  }
});

test("listings are read in all their forms", () => {
  // The null and the entry without an id are dropped. A window of 0 doesn't count, so
  // `context_length` gives 9; the output limit gives 3, and the missing name falls back to the id.
  const data = [null, { name: "no id" }, { id: "a", context_window: 0, context_length: 9, limit: { output: 3 } }];
  assert.deepEqual(readListing({ data }), [{ id: "a", name: "a", contextWindow: 9, maxTokens: 3 }]);
  // In the object form the key is the model's id, even if the entry holds another one. A value
  // that is an array is dropped.
  assert.deepEqual(readListing({ models: { key: { id: "id", display_name: "N" }, odd: [] } }), [
    { id: "key", name: "N" },
  ]);
  assert.throws(() => readListing({ models: [] }), /neither a "data" array nor a "models" object/);
  // The prefix "models/" is cut off, so the first entry becomes "a"; it names no methods and is
  // kept. The second offers embedding alone, and the third has nothing left after the prefix, so
  // both are dropped.
  const models = [
    { name: "models/a", inputTokenLimit: 9 },
    { name: "models/e", supportedGenerationMethods: ["embedContent"] },
    { name: "models/" },
  ];
  assert.deepEqual(readGeminiListing({ models }), [{ id: "a", name: "a", contextWindow: 9 }]);
  assert.throws(() => readGeminiListing(null), /has no "models" array/);
});
