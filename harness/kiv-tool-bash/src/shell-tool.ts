/*
 * Builds the tool that runs commands in Bash or PowerShell, whichever language the mounted shell
 * takes. The check before an escalation and the execution share one preparation, which settles the
 * sandbox policy, validates the arguments against it and finds the jobs service and the directory.
 * Execution then resolves a spec from these. It either hands the spec to a background job and
 * answers with the job's id, or waits for the command to end and turns its result into the tool's
 * value.
 */
import type { JobRegistry } from "@quorvane-ai/kiv-jobs";
import type {} from "@quorvane-ai/kiv-sandbox-policy";
import type {} from "@quorvane-ai/kiv-shell-env";
import { defineTool, ToolContextUnavailableError, type ToolExecution } from "@quorvane-ai/kiv-tools";
import type {} from "@quorvane-ai/kiv-working-directory";
import type { Context } from "@quorvane-ai/trellon";
import { PARAMETERS, type ShellArguments, validateBashArgs, validatePwshArgs } from "./arguments.ts";
import { startInBackground } from "./background.ts";
import { presentBashCall, presentBashResult } from "./cards.ts";
import { canonicalBashResult, canonicalPwshResult, VALUE } from "./command-value.ts";
import { DESCRIPTIONS } from "./description.ts";
import { renderResult } from "./render-result.ts";
import { escalationModes } from "./sandbox-notes.ts";

const DIALECTS = {
  bash: { validate: validateBashArgs, canonicalResult: canonicalBashResult },
  pwsh: { validate: validatePwshArgs, canonicalResult: canonicalPwshResult },
};

/** The tool that runs commands. It is named after the language in which the mounted shell takes them. */
export const shellTool = (ctx: Context) => {
  const { shell } = ctx;
  const { language } = shell;
  const { validate, canonicalResult } = DIALECTS[language];
  /** Fails for a call that can't run. */
  const prepare = async (args: ShellArguments, execution: ToolExecution) => {
    const { agent, sandboxMode } = execution;
    // The policy comes before the validation, which takes its mode into account. Without a policy
    // service both are undefined.
    const sandboxPolicy = ctx.get("sandboxPolicy")?.resolve({ session: agent?.session, mode: sandboxMode });
    validate(args, sandboxPolicy?.mode);
    // Looked up only for a background call, which fails here when no jobs service is loaded.
    const jobs = args.run_in_background ? jobsOf(ctx) : undefined;
    return { sandboxPolicy, jobs, workdir: await workdirOf(ctx, args.workdir, execution) };
  };
  return defineTool({
    name: language,
    description: DESCRIPTIONS[language],
    parameters: PARAMETERS,
    output: {
      schema: VALUE,
      render: (_, value) => {
        const text =
          "jobId" in value
            ? `Started background job ${value.jobId}`
            : renderResult(value, escalationModes(value.sandbox));
        return [{ type: "text", text }];
      },
    },
    presentCall: presentBashCall,
    presentResult: presentBashResult,
    async checkEscalation(args, execution) {
      // Only a failure counts here, so the prepared values are dropped and execute prepares anew.
      await prepare(args, execution);
    },
    async execute(args, execution) {
      const { agent, signal } = execution;
      const { command, timeoutMs } = args;
      const { sandboxPolicy, jobs, workdir } = await prepare(args, execution);
      // Only a foreground command gets the call's signal. For a job with a timeoutMs of 5000 the
      // last spread gets false and adds nothing; without a timeoutMs it adds onExpiry.
      const spec = shell.resolve({
        command,
        timeoutMs,
        workdir,
        kivEnv: await ctx.shellEnv.variablesFor(agent),
        sandboxPolicy,
        // A job without a limit of its own runs until somebody ends it.
        ...(jobs ? timeoutMs === undefined && { onExpiry: "continue" } : { signal }),
      });
      if (jobs) {
        const { id } = startInBackground(jobs, shell, spec, execution);
        return { kind: "background" as const, jobId: id };
      }
      const started = await shell.execute(spec);
      // The directory is taken from the spec, because workdir can be undefined when the call has
      // no agent.
      return canonicalResult(await started.result(), spec.workdir);
    },
  });
};

function jobsOf(ctx: Context): JobRegistry {
  const jobs = ctx.get("jobs");
  if (jobs) return jobs;
  throw new ToolContextUnavailableError(
    "cannot run a command in the background: no jobs service is loaded — run it without run_in_background",
  );
}

/** Relative directories start where the agent works. */
async function workdirOf(
  ctx: Context,
  workdir: string | undefined,
  { agent, signal }: ToolExecution,
): Promise<string | undefined> {
  // Without an agent there is no current directory, and a relative one then starts at the
  // directory of the process.
  const current = agent && (await ctx.workingDirectory.ensure(agent, signal));
  if (workdir === undefined) return current;
  return ctx.workingDirectory.directory(workdir, current ?? process.cwd(), signal);
}
