import type { Confinement } from "@quorvane-ai/kiv-sandbox-local";
import {
  classifyRunnerFailure,
  isRunnerSpawnFailure,
  matchesSignature,
  type SandboxMode,
  SandboxPreparationError,
  SandboxUnavailableError,
} from "@quorvane-ai/kiv-sandbox-policy";
import type { CommandEnd, Launch, SandboxJudgement, ShellSpec } from "@quorvane-ai/kiv-shell";
import type { Context } from "@quorvane-ai/trellon";

/** Has a command run with no more than its policy allows. Fails when nothing here can see to that. */
export async function confinedLaunch(ctx: Context, spec: ShellSpec, argv: readonly string[]): Promise<Launch> {
  // A caller that names no policy gets the default one, not full access.
  const policy = spec.sandboxPolicy ?? ctx.sandboxPolicy.resolve();
  const { mode } = policy;
  if (mode === "danger-full-access") return { argv, judge: () => ({ record: { mode, denied: false } }) };
  const sandbox = ctx.get("sandbox");
  if (!sandbox) throw new SandboxUnavailableError(mode);
  const confinement = await sandbox.confine(argv, policy, spec.signal, { cwd: spec.workdir, hasStatusPipe: true });
  return {
    argv: confinement.argv,
    hasStatusPipe: confinement.hasStarted !== undefined,
    killAtOnce: confinement.killAtOnce,
    judge: (end) => judge(end, { mode, workdir: spec.workdir }, confinement),
    startFailure: (error) =>
      isRunnerSpawnFailure(error, confinement.argv[0], spec.workdir)
        ? new SandboxUnavailableError(mode, error instanceof Error ? error.message : String(error), { cause: error })
        : error,
  };
}

function judge(
  end: CommandEnd,
  { mode, workdir }: { readonly mode: SandboxMode; readonly workdir: string },
  confinement: Confinement,
): SandboxJudgement {
  const { enforcement, denialSignatures } = confinement;
  const failure = runnerFailureOf(end, confinement);
  if (failure !== undefined) {
    return {
      record: { mode, denied: false, enforcement, runnerFailed: true },
      failure: isAboutWorkdir(failure, workdir)
        ? new SandboxPreparationError(
            `cannot run a command in "${workdir}": the sandbox hides this directory in mode "${mode}" (${failure}). Use a directory of the workspace.`,
          )
        : new SandboxUnavailableError(mode, failure),
    };
  }
  return { record: { mode, denied: classifyDenial(end, denialSignatures), enforcement } };
}

/** What the runner said when it failed to start the command. Nothing when the command ran, or was killed before. */
function runnerFailureOf(
  { exitCode, stdout, stderr, runnerStatus }: CommandEnd,
  { hasStarted, runnerFailureRules }: Confinement,
): string | undefined {
  const signature = classifyRunnerFailure(exitCode, stderr.text, runnerFailureRules);
  // Without a status pipe: a command that has written something did run, whatever it repeats on its standard error.
  if (!hasStarted) return stdout.text === "" ? signature : undefined;
  if (exitCode === null || hasStarted(runnerStatus)) return undefined;
  return signature ?? (stderr.text.trim() || `exit code ${exitCode}`);
}

/** The sandbox itself works then, but has a /tmp of its own, for one, in which the directory is missing. */
function isAboutWorkdir(failure: string, workdir: string): boolean {
  return failure.includes(`chdir to ${workdir}: `);
}

/** Whether the sandbox kept a command from doing something. */
export function classifyDenial(
  { exitCode, stderr }: Pick<CommandEnd, "exitCode" | "stderr">,
  signatures: readonly string[],
): boolean {
  return matchesSignature(exitCode, stderr.text, signatures);
}
