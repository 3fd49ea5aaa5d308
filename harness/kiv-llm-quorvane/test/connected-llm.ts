/*
 * Gives a test an LLM runtime whose requests end at a scripted server on this machine, and helpers
 * to write a user message and to read how an answer ended. connectLlm starts the server first,
 * because its address and key go into the connection, and then registers an adapter for that
 * connection. Everything that it opens is closed or deleted through the test context.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { createLaunchEnvironmentSnapshot } from "@quorvane-ai/kiv-launch-environment";
import { createUserMessage, LlmRuntime, type StreamChunk, type UserMessage } from "@quorvane-ai/kiv-llm";
import { Context } from "@quorvane-ai/trellon";
import { resolveConnectionOptions } from "../src/connection.ts";
import { QuorvaneAdapter, type QuorvaneConnection } from "../src/index.ts";
import { type ModelServer, type ModelServerOptions, startModelServer } from "../src/test-server/index.ts";

export interface ConnectedLlm {
  readonly root: Context;
  readonly server: ModelServer;
  readonly connection: QuorvaneConnection;
  readonly adapter: QuorvaneAdapter;
}

/** The `llm` service with a route "quorvane" that leads to a model server of its own. */
export async function connectLlm(
  t: TestContext,
  script: ModelServerOptions = {},
  settings: object = {},
): Promise<ConnectedLlm> {
  const server = await startModelServer(script);
  // Each cleanup is registered right after its resource exists, so a later step that throws leaves
  // nothing behind.
  t.after(() => server.close());
  const home = await mkdtemp(join(tmpdir(), "llm-quorvane-"));
  t.after(() => rm(home, { recursive: true, force: true }));
  const root = new Context();
  t.after(() => root.fiber.dispose());
  await root.plugin(LlmRuntime);

  // The settings are spread after the base URL and can replace it. The credential comes last, so
  // the key of this server wins over whatever was resolved.
  const connection: QuorvaneConnection = {
    ...resolveConnectionOptions({ baseURL: server.baseURL, ...settings }, createLaunchEnvironmentSnapshot([])),
    credential: { kind: "api-key", key: server.apiKey },
  };
  const route = { name: "Quorvane", latest: () => connection, connect: async () => connection };
  const adapter = new QuorvaneAdapter(root, route, join(home, "uploads.json"));
  root.llm.registerAdapter(["quorvane"], adapter);
  return { root, server, connection, adapter };
}

export const route = { provider: "quorvane", model: "quorvane-1" };

export function says(text: string): UserMessage {
  return createUserMessage({ content: [{ type: "text", text }], source: { kind: "user" } });
}

/** What an answer ended with. */
export async function finishOf(answer: AsyncIterable<StreamChunk>): Promise<Extract<StreamChunk, { type: "finish" }>> {
  // This reads the whole answer before it looks at the last chunk. An answer without chunks gives
  // undefined and ends in the error below.
  const last = (await Array.fromAsync(answer)).at(-1);
  if (last?.type !== "finish") throw new Error("the answer has no end");
  return last;
}

/** The code of the failure that an answer ended with. */
export async function failureOf(answer: AsyncIterable<StreamChunk>): Promise<string> {
  const { reason } = await finishOf(answer);
  // An answer that ended without a failure gives the kind of its reason instead, so a failed
  // comparison shows how it did end.
  return "failure" in reason ? reason.failure.code : reason.kind;
}
