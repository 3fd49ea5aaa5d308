/*
 * Checks the texts and small decisions around the shell tool without starting a command.
 * Executions, results and start functions are made up by hand, then passed to the functions that
 * describe a job's outcome, validate arguments and build cards for clients. Where timing matters,
 * as with a cancelled job, the test settles the promise itself to fix the order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { escalationHintMarker } from "@quorvane-ai/kiv-sandbox-policy";
import type { ShellExecution } from "@quorvane-ai/kiv-shell";
import { type ToolResult, ToolArgsError } from "@quorvane-ai/kiv-tools";
import { validateBashArgs, validatePwshArgs } from "../src/arguments.ts";
import { presentBashCall, presentBashResult } from "../src/cards.ts";
import { processJob, processOutcome } from "../src/process-job.ts";

const denial = "[sandbox: file access denied under read-only mode]";
const failed =
  "[sandbox: the sandbox runner itself failed under read-only mode — the command did not run; this is a sandbox problem, not a command failure]";

test("a job's outcome tells how its command ended and what the sandbox did", () => {
  const denied = { mode: "read-only", denied: true } as const;
  const hint = escalationHintMarker("command");
  // Each case gives an execution, the modes that a retry could ask for, and the outcome. The hint
  // follows a denial only if such a mode exists. A failed runner replaces both denial and hint,
  // although denied is true as well. The status "killed" wins over an exit code of 0.
  const cases: [Partial<ShellExecution>, readonly "workspace-write"[], object][] = [
    [{ status: "exited", exitCode: 0 }, [], { status: "completed", detail: "exit code: 0" }],
    [{ status: "killed", exitCode: 0 }, [], { status: "killed", detail: "killed before exit" }],
    [
      { status: "exited", exitCode: 3, sandbox: denied },
      [],
      { status: "completed", detail: `exit code: 3; ${denial}` },
    ],
    [
      { status: "exited", exitCode: 3, sandbox: denied },
      ["workspace-write"],
      { status: "completed", detail: `exit code: 3; ${denial} ${hint}` },
    ],
    [
      { status: "exited", exitCode: 1, sandbox: { ...denied, runnerFailed: true } },
      ["workspace-write"],
      { status: "completed", detail: `exit code: 1; ${failed}` },
    ],
  ];
  for (const [execution, modes, outcome] of cases) {
    // The signal stands first, so that a case could override it; the cast covers the fields that
    // the cases leave out.
    assert.deepEqual(processOutcome({ signal: null, ...execution } as ShellExecution, modes), outcome);
  }
});

/**
 * Stands in for what follows a successful start, and fails the test if it is called.
 */
const neverEnds = () => assert.fail("no command has been started");

test("a job that is cancelled before its command has started was killed, and one whose start fails has failed", async () => {
  const control = Promise.withResolvers<never>();
  const cancelled = processJob(() => control.promise, neverEnds);
  // The cancellation must precede the rejection. It alone makes the outcome "killed"; a start that
  // fails without it counts as "failed", as below.
  cancelled.cancel("enough");
  control.reject(new Error("aborted before spawn: enough"));
  assert.deepEqual(await cancelled.done, { status: "killed", detail: "aborted before spawn: enough" });
  // A cancelled job reports no failure, even though its start was rejected.
  assert.equal(cancelled.failure(), undefined);

  const error = new Error("no shell");
  const failing = processJob(() => Promise.reject(error), neverEnds);
  assert.deepEqual(await failing.done, { status: "failed", detail: "no shell" });
  assert.deepEqual(failing.failure(), { error });
});

test("the two languages differ in how strictly they take a needless request for another mode", () => {
  const args = { command: "c", description: "d" };
  const same = { ...args, sandbox_permissions: "read-only" } as const;
  const blank = { ...args, justification: " " };
  const code = "SANDBOX_ESCALATION_INVALID_ARGUMENT";
  // Under read-only, neither asking for read-only nor a blank justification changes anything. Bash
  // accepts both, while PowerShell refuses them.
  for (const accepted of [same, blank]) {
    validateBashArgs(accepted, "read-only");
    assert.throws(() => validatePwshArgs(accepted), { code });
  }
  // Once the mode asked for differs from the one in force, a blank justification is refused in
  // Bash too.
  assert.throws(() => validateBashArgs({ ...same, justification: " " }, "workspace-write"), {
    code,
    message: "invalid justification: expected a non-empty sentence",
  });
  // Zero is the boundary: a time limit has to be positive.
  assert.throws(() => validatePwshArgs({ ...args, timeoutMs: 0 }), ToolArgsError);
});

test("clients see a command as a terminal, and a job as what it said", () => {
  const args = { command: "ls", description: "Lists files", workdir: "/w" };
  // A foreground command gets a terminal with its directory; a background one gets a generic card
  // without it.
  assert.deepEqual(presentBashCall(args), { card: "terminal", title: "ls", description: "Lists files", cwd: "/w" });
  assert.deepEqual(presentBashCall({ ...args, run_in_background: true }), {
    card: "generic",
    title: "ls",
    kind: "execute",
    rawInput: "ls",
    content: [{ type: "text", text: "Lists files" }],
  });

  const result = (text: string, more: object = {}): ToolResult => ({
    isError: false,
    value: {},
    content: [{ type: "text", text }],
    ...more,
  });
  // What a result without a terminal looks like: its text in a console fence, with the line ends
  // after it trimmed.
  const fenced = { card: "generic", content: [{ type: "text", text: "```console\na\n```" }] };
  // The note about the exit code leaves the output and becomes a field of its own.
  assert.deepEqual(presentBashResult(args, result("a\n[exit code: 2]")), {
    card: "terminal",
    output: "a",
    exitCode: 2,
    signal: null,
  });
  assert.deepEqual(presentBashResult(args, result("a\n\n", { isError: true, error: {} })), fenced);
  // A command that went on as a job has no end to show yet, so it gets the fence as well.
  assert.deepEqual(presentBashResult(args, result("a", { value: { kind: "promoted" } })), fenced);
  const [block] = result("a").content;
  // Two blocks instead of a single text yield no card at all.
  assert.equal(presentBashResult(args, { ...result("a"), content: block ? [block, block] : [] }), undefined);
});
