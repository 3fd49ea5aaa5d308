import { SANDBOX_MODES, type SandboxMode, validateEscalationArgs } from "@quorvane-ai/kiv-sandbox-policy";
import type { ShellLanguage } from "@quorvane-ai/kiv-shell";
import { type ArgumentsOf, ToolArgsError } from "@quorvane-ai/kiv-tools";

export const PARAMETERS = {
  description: { type: "string", required: true, description: "What the command does, in a few words." },
  command: { type: "string", required: true, description: "The command." },
  timeoutMs: { type: "number", description: "How long the command may run, in milliseconds." },
  workdir: {
    type: "string",
    description: "Where the command runs, absolute or relative to the working directory. Default: there.",
  },
  run_in_background: {
    type: "boolean",
    description: "True: start the command as a background job and return at once.",
  },
  sandbox_permissions: {
    type: "string",
    enum: SANDBOX_MODES,
    description: "The sandbox mode that this command needs, if the current one denies it. Somebody has to approve it.",
  },
  justification: {
    type: "string",
    description: "Tells the approver in one sentence why the command needs that mode. Only with sandbox_permissions.",
  },
} as const;

export type ShellArguments = ArgumentsOf<typeof PARAMETERS>;

/** Refuses what the schema lets through. `effectiveMode` is the mode that the session has now. */
export function validateArguments(
  args: ShellArguments,
  language: ShellLanguage,
  effectiveMode: SandboxMode | undefined,
): void {
  const { command, description, timeoutMs, sandbox_permissions: mode, justification } = args;
  const refuse = (violation: string): never => {
    throw new ToolArgsError([violation]);
  };
  if (command.trim() === "") refuse("invalid command: expected a non-empty string");
  if (description.trim() === "") refuse("invalid description: expected a non-empty string");
  if (timeoutMs !== undefined && !(Number.isFinite(timeoutMs) && timeoutMs > 0)) {
    refuse(`invalid timeoutMs: expected a positive number, got ${JSON.stringify(timeoutMs)}`);
  }
  if (language === "bash") {
    if (mode !== undefined && mode === effectiveMode) return;
    if (mode === undefined && justification?.trim() === "") return;
  }
  validateEscalationArgs(mode, justification);
}
