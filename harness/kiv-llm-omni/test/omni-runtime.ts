/*
 * Helpers that the tests share: one mounts the plugin on a fresh runtime, one builds messages, and
 * one makes a call and gathers its stream into a single message. A test hands the `root` from
 * `runtimeWith` to `ask`, with messages made by `said`. The helpers start no server, so the routes
 * given decide where a call goes.
 */
import assert from "node:assert/strict";
import type { TestContext } from "node:test";
import { format } from "node:util";
import { createLaunchEnvironmentSnapshot } from "@quorvane-ai/kiv-launch-environment";
import {
  BlockAssembler,
  type CallOptions,
  type ContentBlock,
  createMessage,
  type FinishReason,
  LlmRuntime,
  type ModelMessage,
} from "@quorvane-ai/kiv-llm";
import { Context } from "@quorvane-ai/trellon";
import * as plugin from "../src/index.ts";

/** A runtime with the plugin mounted on these routes. */
export async function runtimeWith(t: TestContext, providers: object, values: Record<string, string> = {}) {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  const warnings: string[] = [];
  t.mock.method(root.logger, "warn", (...parts: unknown[]) => void warnings.push(format(...parts)));
  // The snapshot holds just the values that the test gives, so a key in the machine's own
  // environment isn't part of it.
  root.provide("launchEnvironment", createLaunchEnvironmentSnapshot([{ source: "process", values }]));
  await root.plugin(LlmRuntime);
  const fiber = root.plugin(plugin, { providers } as never);
  await fiber;
  return { root, fiber, warnings };
}

export function said(role: "user" | "system" | "developer" | "assistant", ...content: (string | ContentBlock)[]) {
  const blocks = content.map((block): ContentBlock =>
    typeof block === "string" ? { type: "text", text: block } : block,
  );
  return createMessage({ role, content: blocks, source: { kind: "user" } } as never) as ModelMessage;
}

/** One call, and its answer as a session would keep it. */
export async function ask(root: Context, options: CallOptions) {
  const assembler = new BlockAssembler();
  let reason: FinishReason | undefined;
  for await (const chunk of root.llm.stream(options)) {
    assembler.push(chunk);
    if (chunk.type === "finish") reason = chunk.reason;
  }
  // A stream that ends without a finish chunk fails the test here, instead of giving an answer
  // without a reason.
  assert.ok(reason);
  const { provider, model } = options;
  const { replayState, usage } = assembler;
  // The key is left out when there is no replay state, rather than set to undefined.
  const source = { kind: "model", provider, model, ...(replayState !== undefined && { replayState }) };
  const message = createMessage({ role: "assistant", content: assembler.blocks(), source });
  return { kind: reason.kind, failure: "failure" in reason ? reason.failure : undefined, message, usage };
}
