/*
 * Runs the account plugin against a local model server, first with nobody signed in and then with
 * a token service. It checks which models are listed, which are refused and with what code, and
 * that a call goes through. The steps depend on their order, because the service is provided
 * midway on the same root.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createUserMessage, LlmRuntime } from "@quorvane-ai/kiv-llm";
import { startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Context } from "@quorvane-ai/trellon";
import * as plugin from "../src/index.ts";

const provider = "quorvane-account";
const speaksMessages = { api_capabilities: { anthropic_messages: {} } };

test("the account's models are those that the provider lists and this harness can use", async (t) => {
  // The four models differ in what becomes of them. "next" asks for version 0.0.1 and can be used,
  // "later" asks for 999.0.0 and is refused until an upgrade, and "unheard-of" is refused as
  // unsupported.
  await using server = await startModelServer({
    answers: [{ text: "Hello." }],
    models: [
      { id: "quorvane-1", context_window: 1000, ...speaksMessages },
      { id: "next", client_requirements: { kiv: { min_version: "0.0.1" } }, ...speaksMessages },
      { id: "later", client_requirements: { kiv: { min_version: "999.0.0" } }, ...speaksMessages },
      { id: "unheard-of", ...speaksMessages },
    ],
  });
  const root = new Context();
  t.after(() => root.fiber.dispose());
  await root.plugin(LlmRuntime);
  const updated: string[] = [];
  root.on("llm/models-updated", (route) => void updated.push(route));
  await root.plugin(plugin, { baseURL: server.baseURL, modelOverrides: { next: { name: "Next" } } });

  const signedOut = root.llm.resolveModelInfo(provider, "quorvane-1");
  await assert.rejects(signedOut, { code: "ACCOUNT_SIGN_IN_REQUIRED" });
  // With nobody signed in, the list is empty and doesn't fail, unlike the request for a single
  // model above.
  assert.deepEqual(await root.llm.listModels(provider), []);

  // The token is given for the exact messages address alone, so the test fails if the route asks
  // with another one.
  const resolveToken = async (url: string): Promise<string | undefined> =>
    url === `${server.baseURL}/messages` ? server.accountToken : undefined;
  root.provide("quorvaneAccount", { resolveToken });
  const models = await root.llm.listModels(provider);
  // "Next" is the override's name. The listing gives that model no window, yet it has one of
  // 200,000 here, while the listed 1000 is kept for the other model.
  assert.deepEqual(
    models.map(({ id, name, context }) => [id, name, context?.contextWindow]),
    [
      ["quorvane-1", "Quorvane 1", 1000],
      ["next", "Next", 200_000],
    ],
  );
  // One event in all: the attempts before the sign-in announced nothing.
  assert.deepEqual(updated, [provider]);
  await assert.rejects(root.llm.resolveModelInfo(provider, "later"), { code: "CLIENT_UPGRADE_REQUIRED" });
  await assert.rejects(root.llm.resolveModelInfo(provider, "unheard-of"), { code: "MODEL_UNSUPPORTED" });

  const messages = [createUserMessage({ content: [{ type: "text", text: "Hi" }], source: { kind: "user" } })];
  const last = (await Array.fromAsync(root.llm.stream({ provider, model: "next", messages }))).at(-1);
  assert.ok(last?.type === "finish" && last.reason.kind === "stop");
  // The account's token must not be sent in the header for an API key.
  assert.equal(server.requests[0]?.headers["x-api-key"], undefined);
});
