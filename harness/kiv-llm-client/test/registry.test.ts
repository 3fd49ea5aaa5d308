/*
 * Runs the registry against a local model server to see which key a call carries, how a call fails
 * without a key or an address, and which modules an import pulls in. The registry gets an
 * in-memory credential store and reads its variables from a plain object, so a test can change
 * either between calls. The key that the server expects is changed in step, so a call that
 * succeeds shows which source won.
 */
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { test } from "node:test";
import { promisify } from "node:util";
import {
  catalogProviders,
  collectAnswer,
  type Credential,
  type CredentialStore,
  type Model,
  ModelRegistry,
} from "../src/index.ts";
import { startModelServer } from "../src/testing/index.ts";
import { HELLO, routeTo } from "./routes.ts";

function catalogRegistry(env: Record<string, string> = {}): ModelRegistry {
  const stored = new Map<string, Credential | undefined>();
  const credentials: CredentialStore = {
    read: async (id) => stored.get(id),
    list: async () => [],
    // When change gives nothing, the entry stays as it was. Map.set returns the map, so the last
    // get hands back what is now stored.
    modify: async (id, change) => stored.set(id, (await change(stored.get(id))) ?? stored.get(id)).get(id),
    delete: async (id) => void stored.delete(id),
  };
  const registry = new ModelRegistry({ credentials, auth: { env: (name) => env[name] } });
  for (const provider of catalogProviders()) registry.register(provider);
  return registry;
}

const ask = (registry: ModelRegistry, model: Model, apiKey?: string) =>
  collectAnswer(registry.stream(model, { messages: [HELLO] }, { apiKey }));

const typing = (answer: string) => ({ notify: () => undefined, prompt: async () => answer });

test("a call's key wins over the one of a sign-in, and that over the provider's variables", async () => {
  await using server = await startModelServer({ otherwise: { text: "Hi" } });
  // A blank variable counts as no key, hence the NOT_SIGNED_IN below.
  const env: Record<string, string> = { GEMINI_API_KEY: " " };
  const registry = catalogRegistry(env);
  const { model } = routeTo(server, "google");
  assert.equal(await registry.hasCredential("google"), false);
  await assert.rejects(ask(registry, model), { code: "NOT_SIGNED_IN", message: /or set GEMINI_API_KEY/ });

  env.GOOGLE_API_KEY = server.apiKey;
  for (const junk of [" ", "two\nlines"]) {
    await assert.rejects(registry.login("google", typing(junk), "api_key"), { code: "SIGN_IN_FAILED" });
  }
  await ask(registry, model);
  // The variable still holds the old key, so the next call passes only with the typed one, trimmed
  // of its whitespace.
  server.apiKey = "typed-key";
  await registry.login("google", typing(" typed-key\n"), "api_key");
  await ask(registry, model);
  server.apiKey = "given-key";
  await ask(registry, model, "given-key");
});

test("an endpoint that needs no key is sent none, and one without an address is not asked", async () => {
  await using server = await startModelServer();
  const registry = catalogRegistry();
  const model = { ...routeTo(server, "openai-chat").model, provider: "local" };
  const apiKey = { name: "Key", env: [], offersLogin: false, optional: true };
  registry.register({ id: "local", name: "Local", models: [model], apiKey });
  // The 401 comes from the server, which shows that the request went out without a key instead of
  // failing early.
  await assert.rejects(ask(registry, model), { status: 401 });
  assert.equal((await server.received(1)).headers.authorization, undefined);
  for (const provider of ["azure-openai", "openai-codex"]) {
    const [unplaced] = registry.listModels(provider);
    assert.ok(unplaced);
    // A key is given so that the missing address is what fails.
    await assert.rejects(ask(registry, unplaced, "some-key"), { code: "NO_ADDRESS" });
  }
});

test("the catalog loads no wire and no sign-in, and the client no protocol before its first call", async () => {
  const loadedBy = async (entry: string): Promise<string> => {
    // Needs a new process, since this one has its modules loaded already; the hook prints the URL
    // of each module as it loads.
    const script = `import { registerHooks } from "node:module";
      registerHooks({ load: (url, context, next) => (console.log(url), next(url, context)) });
      await import(${JSON.stringify(import.meta.resolve(entry))});`;
    return (await promisify(execFile)(process.execPath, ["--input-type=module", "-e", script])).stdout;
  };
  const [catalog, client] = await Promise.all([loadedBy("../src/catalog/index.ts"), loadedBy("../src/index.ts")]);
  // Guards the negative checks below, which an empty output would pass.
  assert.match(catalog, /catalog\/google/);
  assert.doesNotMatch(catalog, /http|sign-in|eventsource/);
  assert.doesNotMatch(client, /protocols\/|subscription-oauth|trellon/);
});
