/*
 * Runs subagents as separate Node processes and checks how their ends are reported to the lead.
 * The provider turns each prompt into a script and joins the child's exit, output and abort into
 * one run handle. The test starts a script that succeeds, one that fails and one that never ends
 * by itself, then removes the provider before it stops the last. Outcomes are read after the whole
 * tree is quiet.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { text } from "node:stream/consumers";
import { test } from "node:test";
import { textOf } from "@quorvane-ai/kiv-agent-loop/testing";
import { SessionId } from "@quorvane-ai/kiv-session";
import { MAX_SUBAGENT_DIAGNOSTIC_BYTES, settleRunResult, subprocessRunHandle } from "../src/external-run.ts";
import type { SubagentProvider } from "../src/index.ts";
import { startTree, toldBy, words } from "./tree.ts";

/** Runs its prompt as a script. */
const scripts: SubagentProvider = {
  name: "script",
  capabilities: { agentPreset: false, agentOptions: false, outputSchema: false, depthLimit: false },
  async start({ prompt, signal }) {
    const child = spawn(process.execPath, ["-e", textOf(prompt)]);
    // Listening starts in the same turn as the spawn, so the exit can't be missed, and both pipes
    // are drained while the child runs, so long output can't block it.
    const ended = Promise.all([text(child.stdout), text(child.stderr), once(child, "exit")]);
    const onAbort = (): void => void child.kill();
    signal.addEventListener("abort", onAbort);
    let diagnostic = "";
    const result = settleRunResult({
      signal,
      onAbort,
      async attempt() {
        const [stdout, stderr, [status]] = await ended;
        // Kept before the status is checked, since the throw below would otherwise lose it for
        // `collectDiagnostic`.
        diagnostic = stderr;
        // A child that was killed has a status of null, so it ends up here too.
        if (status !== 0) throw new Error("the script failed");
        return { output: words(stdout), stopReason: "completed" };
      },
      cancelled: () => signal.aborted,
      collectOutput: () => [],
      collectDiagnostic: () => diagnostic,
    });
    const teardown = (): Promise<void> => ended.then(() => {});
    const id = SessionId(`script-${child.pid}`);
    return subprocessRunHandle({ id, result, signal, onAbort, requestCancel: onAbort, teardown });
  },
};

test("external runs finish, fail and are stopped, and outlive their provider", async (t) => {
  const { root, lead, start, quiet } = await startTree(t);
  const { subagents } = root;
  const remove = subagents.registerProvider(scripts);
  assert.throws(() => subagents.registerProvider(scripts), { code: "DUPLICATE_PROVIDER" });
  const provider = "script";
  await assert.rejects(start("", { provider, maxDepth: 1 }), /does not support the "depthLimit" capability/);
  await start("process.stdout.write('42')", { provider, name: "good" });
  // Each € takes three bytes in UTF-8, so this makes 6000 bytes and a newline, enough to be cut.
  const bad = await start("console.error('€'.repeat(2000)); process.exitCode = 1", { provider });
  const endless = await start("setInterval(() => {}, 1000)", { provider, name: "endless" });
  await remove();
  await assert.rejects(start("", { provider }), { code: "PROVIDER_NOT_FOUND" });
  await assert.rejects(subagents.sendMessage(lead, endless.childId, words("Hi."), t), { code: "NOT_CONTINUABLE" });
  subagents.interruptByUser(endless.childId);
  await quiet();

  const { stopReason, diagnostic = "" } = await bad.result;
  assert.equal(stopReason, "error");
  // A character cut in half would decode to a replacement character and break the match.
  assert.match(diagnostic, /^€+\n\[diagnostic truncated]$/);
  assert.ok(Buffer.byteLength(diagnostic) <= MAX_SUBAGENT_DIAGNOSTIC_BYTES);
  // Sorted because the runs settle in no fixed order; the last entry relies on `bad.childId`
  // sorting after "good".
  assert.deepEqual(toldBy("subagent-settled", lead).toSorted(), [
    "Background subagent endless was stopped before it finished. It left no closing message.",
    "Background subagent good finished. It cannot receive follow-up messages. Its closing message: 42",
    `Background subagent ${bad.childId} failed before it finished. It left no closing message. ${diagnostic}`,
  ]);
});
