/*
 * Loads the plugin into a fresh context, with a launch environment that holds just the given
 * variables, and checks what a caller of the LLM runtime gets. The tests share the helper launched
 * and otherwise no state. The first makes a call against a local model server, the second covers
 * keys that can't be used, and the third a model listing that can't be fetched.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { createLaunchEnvironmentSnapshot } from "@quorvane-ai/kiv-launch-environment";
import { createUserMessage, LlmRuntime } from "@quorvane-ai/kiv-llm";
import { DEFAULT_BASE_URL } from "@quorvane-ai/kiv-llm-quorvane";
import { startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Context } from "@quorvane-ai/trellon";
import * as plugin from "../src/index.ts";

async function launched(t: TestContext, values: Record<string, string>): Promise<Context> {
  const root = new Context();
  // Registered before anything is loaded, so the context is disposed of even when a plugin fails
  // to start.
  t.after(() => root.fiber.dispose());
  root.provide("launchEnvironment", createLaunchEnvironmentSnapshot([{ source: "process", values }]));
  await root.plugin(LlmRuntime);
  await root.plugin(plugin);
  return root;
}

test("endpoint and key from the environment are all that a call needs", async (t) => {
  await using server = await startModelServer({ answers: [{ text: "Hello." }] });
  // The key has a space in front and a line break behind, and the call must succeed all the same.
  const root = await launched(t, { QUORVANE_BASE_URL: server.baseURL, QUORVANE_API_KEY: ` ${server.apiKey}\n` });
  const messages = [createUserMessage({ content: [{ type: "text", text: "Hi" }], source: { kind: "user" } })];
  const chunks = await Array.fromAsync(
    root.llm.stream({ provider: "quorvane-official", model: "quorvane-1", messages }),
  );
  assert.ok(chunks.some((chunk) => chunk.type === "text-delta" && chunk.text === "Hello."));
  const models = await root.llm.listModels("quorvane-official");
  assert.deepEqual(
    models.map(({ id }) => id),
    ["quorvane-1"],
  );
  const [entry] = root.llm.listConfigurableProviders();
  assert.deepEqual([entry?.provider, entry?.settingsNs], ["quorvane-official", "llm-quorvane-api-key"]);
});

test("without a usable key there is a clear failure, and nothing to choose from", async (t) => {
  const resolve = (root: Context): Promise<unknown> => root.llm.resolveModelInfo("quorvane-official", "quorvane-1");
  const keyless = await launched(t, { QUORVANE_API_KEY: "" });
  await assert.rejects(resolve(keyless), { code: "MISSING_CREDENTIAL", message: /QUORVANE_API_KEY/ });
  assert.deepEqual(await keyless.llm.listModels("quorvane-official"), []);
  // An HTTP header value can't hold the arrow: its code point, 8594, is above 255. The ü alone
  // would fit.
  await assert.rejects(resolve(await launched(t, { QUORVANE_API_KEY: "schlüssel→" })), { code: "INVALID_CREDENTIAL" });
});

test("a listing that can't be had is logged once, and the built-in models can be called", async (t) => {
  // Only the path differs from the default address. The origin stays the same, which is what
  // resolveAdapterOptions compares, so the listing is still asked for.
  const root = await launched(t, { QUORVANE_API_KEY: "sk", QUORVANE_BASE_URL: new URL("/v2", DEFAULT_BASE_URL).href });
  const warn = t.mock.method(root.logger, "warn", () => undefined);
  for (let call = 0; call < 3; call += 1) {
    assert.equal((await root.llm.resolveModelInfo("quorvane-official", "quorvane-1")).name, "Quorvane 1");
  }
  assert.equal(warn.mock.callCount(), 1);
});
