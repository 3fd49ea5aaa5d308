/*
 * Runs a shell command as the work of a background job. processJob starts it, waits for its end
 * and turns that into an outcome; processOutcome words the outcome, and processSources lets the
 * job read the output meanwhile. A failed start or run settles done with a status instead of
 * rejecting it, and the error itself stays available through failure.
 */
import type { JobOutcome, JobOutputSource } from "@quorvane-ai/kiv-jobs";
import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import type { ShellExecution } from "@quorvane-ai/kiv-shell";
import { toolErrorMessage } from "@quorvane-ai/kiv-tools";
import { jobSandboxNotes } from "./sandbox-notes.ts";

export interface ProcessJob {
  readonly done: Promise<JobOutcome>;
  cancel(reason: string): void;
  /** Why the job failed, if it has. */
  failure(): { readonly error: unknown } | undefined;
}

/** A command as the work of a job. A cancelled one is done only when the command has ended. */
export function processJob(
  start: (signal: AbortSignal) => Promise<ShellExecution>,
  outcome: (execution: ShellExecution) => JobOutcome,
): ProcessJob {
  const control = new AbortController();
  const { signal } = control;
  // Undefined until start has resolved. cancel and the catch block both depend on that to tell
  // whether there is a command yet.
  let execution: ShellExecution | undefined;
  let failure: { readonly error: unknown } | undefined;

  const run = async (): Promise<JobOutcome> => {
    try {
      execution = await start(signal);
      // A cancel that came while start was pending found no execution to kill, so it is made up
      // for here. Without this the command would run on after its job was cancelled.
      if (signal.aborted) execution.kill();
      await execution.done;
      return outcome(execution);
    } catch (error) {
      const detail = toolErrorMessage(error);
      // A start that was cancelled counts as killed and leaves no failure. Once there is an
      // execution, an error counts as a failure even after a cancel.
      if (signal.aborted && !execution) return { status: "killed", detail };
      failure = { error };
      return { status: "failed", detail };
    }
  };
  // run is called right here, so the command starts with processJob and not when somebody first
  // awaits done.
  return {
    done: run(),
    cancel(reason) {
      // Only the first cancel counts; a later one neither changes the reason nor kills again.
      if (signal.aborted) return;
      control.abort(reason);
      execution?.kill();
    },
    failure: () => failure,
  };
}

export function processOutcome(execution: ShellExecution, modes: readonly SandboxMode[]): JobOutcome {
  const { status, signal, exitCode, sandbox } = execution;
  const notes = jobSandboxNotes(sandbox, modes);
  const tail = notes.length > 0 ? `; ${notes.join(" ")}` : "";
  // A job is completed whenever its command was not killed, also with a non-zero code: exit code 2
  // without notes gives the detail "exit code: 2".
  if (status !== "killed") return { status: "completed", detail: `exit code: ${exitCode ?? 0}${tail}` };
  return { status, detail: (signal === null ? "killed before exit" : `signal: ${signal}`) + tail };
}

/** What a job reads a command's output from, also before there is a command. */
export function processSources(getProcess: () => ShellExecution | undefined): JobOutputSource[] {
  return (["stdout", "stderr"] as const).map((channel) => ({
    channel,
    // Until the command exists a read gives an empty page and hands fromByte back as nextOffset,
    // so the next read begins at the same byte and misses nothing.
    read: (fromByte) =>
      getProcess()?.observed[channel].readFrom(fromByte) ?? { text: "", nextOffset: fromByte, lossy: false },
  }));
}
