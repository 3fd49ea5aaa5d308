import type { CommandDescriptor } from "./command.ts";

export type BuiltinCommandName = "compact" | "feedback" | "goal" | "permission" | "plan";

const BUILTINS = new Map<string, BuiltinCommandName>([
  ["@quorvane-ai/kiv-compaction", "compact"],
  ["@quorvane-ai/kiv-command-feedback", "feedback"],
  ["@quorvane-ai/kiv-command-goal", "goal"],
  ["@quorvane-ai/kiv-permission-presets", "permission"],
  ["@quorvane-ai/kiv-plan-mode", "plan"],
]);

/** Which of the harness's own commands this is. A plugin's command that merely has such a name is none of them. */
export function builtinCommandName({ definitionId }: CommandDescriptor): BuiltinCommandName | undefined {
  return BUILTINS.get(definitionId);
}

/** The command that a word after a slash means. */
export function resolveCommand<Command extends CommandDescriptor>(
  name: string,
  commands: readonly Command[],
): Command | undefined {
  return commands.find((command) => command.name === name);
}
