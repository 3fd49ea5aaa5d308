import type { JobRegistry } from "@quorvane-ai/kiv-jobs";
import type { ShellExecution, ShellExecutor, ShellSpec } from "@quorvane-ai/kiv-shell";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import { processJob, type ProcessJob, processOutcome, processSources } from "./process-job.ts";
import { escalationModes } from "./sandbox-notes.ts";

export interface BackgroundCommand {
  /** The job's id. */
  readonly id: string;
  process(): ShellExecution | undefined;
  /** Why the job was stopped, if it was. */
  stopped(): string | undefined;
  failure(): { readonly error: unknown } | undefined;
}

/** Hands a command over to the jobs. It ends when its job does, not with the call that started it. */
export function startInBackground(
  registry: JobRegistry,
  shell: ShellExecutor,
  spec: ShellSpec,
  { agent, callId, rootCallId }: ToolExecution,
): BackgroundCommand {
  let execution: ShellExecution | undefined;
  let stopped: string | undefined;
  let job: ProcessJob | undefined;
  const id = registry.start({
    kind: shell.language,
    label: spec.command,
    toolCall: { callId, rootCallId },
    ...(agent && { owner: agent.id }),
    output: processSources(() => execution),
    run() {
      const started = processJob(
        async (signal) => (execution = await shell.execute({ ...spec, signal })),
        (ended) => processOutcome(ended, escalationModes(ended.sandbox)),
      );
      job = started;
      return {
        done: started.done,
        cancel(reason) {
          stopped ??= reason;
          started.cancel(reason);
        },
      };
    },
  });
  return { id, process: () => execution, stopped: () => stopped, failure: () => job?.failure() };
}
