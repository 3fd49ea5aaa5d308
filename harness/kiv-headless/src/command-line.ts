import { ENVIRONMENT_HELP } from "@quorvane-ai/kiv-app-boot";
import { SessionId } from "@quorvane-ai/kiv-brand";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { Command, CommanderError } from "commander";
import type { HeadlessConfig } from "./config.ts";

/** What one run is to do. */
export interface Task {
  readonly prompt: string;
  /** The stored session to resume. Without one, the run makes a new session. */
  readonly session?: SessionId;
}

export type CommandLine =
  | { readonly kind: "task"; readonly json: boolean; readonly task: Task }
  | { readonly kind: "help"; readonly text: string }
  | { readonly kind: "fault"; readonly json: boolean; readonly error: HarnessError };

/** Reads what follows the profile on the command line. The configuration says what that leaves open. */
export function readCommandLine(args: readonly string[], config: HeadlessConfig): CommandLine {
  const program = new Command("kiv headless")
    .description("Has an agent work on a prompt and prints its answer.")
    .argument("[prompt...]", "what the agent is to do")
    .option("--session <id>", "go on with a stored session of this directory")
    .option("--json", "report the outcome as one line of JSON")
    .exitOverride()
    .configureOutput({ writeOut: () => undefined, writeErr: () => undefined });
  const refusal = refusalOf(program, args);
  if (refusal?.exitCode === 0) return { kind: "help", text: `${program.helpInformation()}${ENVIRONMENT_HELP}\n` };

  const options = program.opts<{ session?: string; json?: boolean }>();
  const json = options.json ?? config.json;
  const fault = (problem: string): CommandLine => ({ kind: "fault", json, error: usageError(problem) });
  if (refusal !== undefined) return fault(refusal.message.replace("error: ", "").replace("\n", " "));
  const prompt = program.args.join(" ") || config.prompt;
  if (!prompt?.trim()) return fault("there is no prompt that says what to do");
  // Mostly a variable that isn't set: a new session would come as a surprise.
  if (options.session === "") return fault("--session needs the id of a session");
  const session = options.session ?? config.session;
  return { kind: "task", json, task: { prompt, ...(session && { session: SessionId(session) }) } };
}

function refusalOf(program: Command, args: readonly string[]): CommanderError | undefined {
  try {
    program.parse(args, { from: "user" });
    return undefined;
  } catch (error) {
    if (error instanceof CommanderError) return error;
    throw error;
  }
}

function usageError(problem: string): HarnessError {
  return new HarnessError(`${problem}; "kiv headless --help" shows the usage`, "USAGE");
}
