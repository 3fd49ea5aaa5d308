/*
 * Describes the value that a shell call answers with and builds it from a ShellResult. The fields
 * are copied one by one, so others that a result may carry stay out of the value; only the sandbox
 * record goes in whole. The PowerShell form is the bash form with a kind added.
 */
import { SANDBOX_MODES } from "@quorvane-ai/kiv-sandbox-policy";
import type { ShellOutput, ShellResult } from "@quorvane-ai/kiv-shell";
import type { ValueOf } from "@quorvane-ai/kiv-tools";

/**
 * The outer required belongs to the property that uses this schema, so both stdout and stderr must
 * be present in a command's value.
 */
const STREAM = {
  type: "object",
  required: true,
  properties: {
    text: { type: "string", required: true },
    truncated: { type: "boolean", required: true },
    spillPath: { type: "string" },
  },
} as const;

/**
 * kind is optional because the bash form goes without it. exitCode and signal must be present but
 * may be null, so a reader can rely on the keys.
 */
const COMMAND = {
  type: "object",
  properties: {
    cwd: { type: "string", required: true },
    kind: { type: "string", const: "foreground" },
    exitCode: { oneOf: [{ type: "integer" }, { type: "null" }], required: true },
    signal: { oneOf: [{ type: "string" }, { type: "null" }], required: true },
    timedOut: { type: "boolean", required: true },
    aborted: { type: "boolean", required: true },
    timeoutMs: { type: "number", required: true },
    stdout: STREAM,
    stderr: STREAM,
    sandbox: {
      type: "object",
      properties: {
        mode: { type: "string", enum: SANDBOX_MODES, required: true },
        denied: { type: "boolean", required: true },
        enforcement: { type: "string", enum: ["full", "partial"] },
        runnerFailed: { type: "boolean" },
      },
    },
  },
} as const;

/**
 * kind is required here, unlike in COMMAND, and its constant differs from "foreground", so a value
 * can match only one of the two schemas.
 */
const JOB = {
  type: "object",
  properties: {
    kind: { type: "string", const: "background", required: true },
    jobId: { type: "string", required: true },
  },
} as const;

/** What a call answers with: a command that has ended, or the job that runs it. */
export const VALUE = { oneOf: [COMMAND, JOB] } as const;

export type CommandValue = ValueOf<typeof COMMAND>;

export function canonicalBashResult(result: ShellResult, cwd: string): CommandValue {
  const { exitCode, signal, timedOut, aborted, timeoutMs, stdout, stderr, sandbox } = result;
  return {
    cwd,
    exitCode,
    signal,
    timedOut,
    aborted,
    timeoutMs,
    stdout: streamValue(stdout),
    stderr: streamValue(stderr),
    ...(sandbox && { sandbox }),
  };
}

export function canonicalPwshResult(result: ShellResult, cwd: string): CommandValue {
  // cwd is taken out and put back in front so that the keys come in the order cwd, kind, then the
  // rest. Spreading the whole value after kind would change only that order, which shows when the
  // value is serialized.
  const { cwd: _, ...end } = canonicalBashResult(result, cwd);
  return { cwd, kind: "foreground", ...end };
}

/**
 * spillPath is left out when there is none, so the value holds no undefined, which JSON cannot
 * express.
 */
function streamValue({ text, truncated, spillPath }: ShellOutput): ShellOutput {
  return { text, truncated, ...(spillPath !== undefined && { spillPath }) };
}
