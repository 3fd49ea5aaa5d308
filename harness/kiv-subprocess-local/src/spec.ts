import { childEnv, SUBPROCESS_CONTROL_ENV, SubprocessError, type SubprocessSpec } from "@quorvane-ai/kiv-subprocess";
import { MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import { inspect } from "node:util";

/** What programs and shells in terminals have in common. */
type StartedProgram = Pick<SubprocessSpec, "argv" | "cwd" | "env" | "graceMs" | "signal">;

/** Throws the first fault of a spec that no process can be started from. */
export function validateSubprocessSpec({ argv, graceMs, signal }: StartedProgram): void {
  if (!(graceMs > 0 && graceMs <= MAX_TIMER_DELAY_MS)) {
    throw new RangeError(`subprocess graceMs must be a positive finite number no greater than ${MAX_TIMER_DELAY_MS}`);
  }
  if (signal?.aborted) throw abortedBeforeSpawn(signal);
  if (!argv[0]) {
    throw new SubprocessError("invalid argv: expected a non-empty program name at argv[0]", "SUBPROCESS_INVALID_ARGV");
  }
}

function abortedBeforeSpawn({ reason }: AbortSignal): Error {
  const error = new Error(`aborted before spawn: ${reasonText(reason)}`, { cause: reason });
  error.name = "AbortError";
  return error;
}

function reasonText(reason: unknown): string {
  // The default AbortError means that no reason was given.
  if (reason instanceof DOMException && reason.name === "AbortError") return "aborted";
  try {
    return String(reason);
  } catch {
    return "aborted";
  }
}

/** The whole environment of the program. Throws when the program can't be given what the spec holds. */
export function targetEnvironment(spec: StartedProgram, control?: "pipe"): Record<string, string> {
  for (const [index, argument] of spec.argv.entries()) {
    refuseNul("argument", index === 0 ? "file" : `args[${index - 1}]`, argument);
  }
  refuseNul("property", "options.cwd", spec.cwd);
  const env: Record<string, string> = {};
  for (const [name, value] of Object.entries(childEnv(spec.env))) {
    if (value === undefined) continue;
    refuseNul("property", `options.env['${name}']`, name);
    // The value may be a secret, and this message ends up in front of a model.
    refuseNul("property", `options.env['${name}']`, value, `a text of ${value.length} characters`);
    env[name] = value;
  }
  return controlEnvironment(env, control);
}

function refuseNul(kind: "argument" | "property", label: string, text: string, shown = inspect(text)): void {
  if (!text.includes("\0")) return;
  const error = new TypeError(`The ${kind} '${label}' must be a string without null bytes. Received ${shown}`);
  throw Object.assign(error, { code: "ERR_INVALID_ARG_VALUE" });
}

function controlEnvironment(env: Record<string, string>, control: "pipe" | undefined): Record<string, string> {
  if (Object.keys(env).some((name) => name.toUpperCase() === SUBPROCESS_CONTROL_ENV)) {
    throw new Error(`${SUBPROCESS_CONTROL_ENV} is reserved for subprocess control-channel setup`);
  }
  if (control) env[SUBPROCESS_CONTROL_ENV] = control;
  return env;
}
