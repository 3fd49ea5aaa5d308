/*
 * Declares the parameters of the shell tools and checks what their schema cannot express. Both
 * validators look at the command first and then leave the pair of sandbox mode and justification
 * to validateEscalationArgs, which the bash one skips for needless requests. They return nothing
 * and refuse by throwing.
 */
import { SANDBOX_MODES, type SandboxMode, validateEscalationArgs } from "@quorvane-ai/kiv-sandbox-policy";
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

/**
 * Derived from PARAMETERS, so a change to the schema reaches the validators and the cards through
 * the type checker.
 */
export type ShellArguments = ArgumentsOf<typeof PARAMETERS>;

/** Overlooks a request for the mode that holds anyway, and a blank justification of nothing. */
export function validateBashArgs(args: ShellArguments, effectiveMode: SandboxMode | undefined): void {
  validateCommand(args);
  const { sandbox_permissions: mode, justification } = args;
  // Without a mode, a justification of "  " is needless; with one, a mode equal to the effective
  // one is, whatever the justification says. A justification with words but no mode still goes on
  // to the check.
  const isNeedless = mode === undefined ? justification?.trim() === "" : mode === effectiveMode;
  if (!isNeedless) validateEscalationArgs(mode, justification);
}

/**
 * Takes no effective mode, so a request for the mode already in force is checked like any other
 * here.
 */
export function validatePwshArgs(args: ShellArguments): void {
  validateCommand(args);
  validateEscalationArgs(args.sandbox_permissions, args.justification);
}

/** Refuses what the schema lets through. */
function validateCommand({ command, description, timeoutMs }: ShellArguments): void {
  if (command.trim() === "") throw new ToolArgsError(["invalid command: expected a non-empty string"]);
  if (description.trim() === "") throw new ToolArgsError(["invalid description: expected a non-empty string"]);
  // The schema's number type does not bound the value: 0 and negative numbers fail the comparison,
  // NaN and Infinity fail isFinite. Leaving it out is fine.
  if (timeoutMs !== undefined && !(Number.isFinite(timeoutMs) && timeoutMs > 0)) {
    throw new ToolArgsError([`invalid timeoutMs: expected a positive number, got ${JSON.stringify(timeoutMs)}`]);
  }
}
