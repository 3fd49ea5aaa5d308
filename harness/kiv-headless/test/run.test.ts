/*
 * Puts the agent's services together in one process, with scripted model answers and sessions
 * stored as JSONL in a temporary directory, and calls `runTask` on them directly. The first call
 * shows that this assembly can answer. A listener that throws at the end of a turn is then added,
 * and the second call must reject although the model gives the same answer.
 */
import assert from "node:assert/strict";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { AgentRegistry } from "@quorvane-ai/kiv-agent";
import { AgentLoop } from "@quorvane-ai/kiv-agent-loop";
import { LlmRuntime, ScriptedAdapter } from "@quorvane-ai/kiv-llm";
import { SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import { JsonlSessionPersistence } from "@quorvane-ai/kiv-session-persistence-jsonl";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { SystemPrompt } from "@quorvane-ai/kiv-system-prompt";
import { ToolsService } from "@quorvane-ai/kiv-tools";
import { Context } from "@quorvane-ai/trellon";
import { Config } from "../src/index.ts";
import { runTask } from "../src/run.ts";

test("an answer whose log can't be stored is a failure", async (t) => {
  const root = new Context();
  const directory = await mkdtemp(join(tmpdir(), "kiv-headless-run-"));
  t.after(async () => {
    await root.fiber.dispose();
    await rm(directory, { recursive: true });
  });
  const services = [SessionStore, SessionProjectionRegistry, LlmRuntime, SystemPrompt, ToolsService, AgentRegistry];
  for (const service of services) await root.plugin(service);
  await root.plugin(JsonlSessionPersistence, { root: directory });
  await root.plugin(AgentLoop);
  // One entry for each of the two runs below.
  root.llm.registerAdapter(["a"], new ScriptedAdapter([{ text: "Hello." }, { text: "Hello." }]));

  const site = {
    ctx: root,
    config: Config({ provider: "a", model: "m" }),
    stderr: { write: () => true },
    signal: new AbortController().signal,
  };
  assert.equal((await runTask(site, { prompt: "Hi" }, SessionId("good"))).text, "Hello.");

  root.on("session/flush", (session) => {
    // `seq` is the next free position, so `seq - 1` is the newest event. Flushes earlier in the
    // turn go through, so the answer is already there when the error comes.
    if (session.eventAt(session.seq - 1)?.type === "turn/end") throw new Error("no space left on the disk");
  });
  await assert.rejects(runTask(site, { prompt: "Hi" }, SessionId("lost")), /no space left on the disk/);
});
