/*
 * Registers /goal with the commands service and passes each invocation, with the goal service, to
 * runGoalCommand.
 */
import { CommandDefinitionId } from "@quorvane-ai/kiv-brand";
import type {} from "@quorvane-ai/kiv-commands";
import type {} from "@quorvane-ai/kiv-goal";
import type { Context } from "@quorvane-ai/trellon";

export const name = "command-goal";
/**
 * Both are used by apply: commands at once, goals whenever the command runs.
 */
export const inject = ["commands", "goals"];

/** Lets a person set and steer the session's goal. */
export function apply(ctx: Context): void {
  ctx.commands.register({
    definitionId: CommandDefinitionId("@quorvane-ai/kiv-command-goal"),
    name: "goal",
    description: "Set or view the goal for a long-running task",
    input: { hint: "[<objective>|clear|edit <objective>|pause|resume]", attachments: true },
    // The import waits for the first /goal; later ones get the module already loaded.
    handler: async (invocation) => (await import("./goal-command.ts")).runGoalCommand(ctx.goals, invocation),
  });
}
