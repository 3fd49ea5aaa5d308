/*
 * Builds the `plan` command, which switches plan mode through the controller and passes a prompt
 * or attachments on to the agent.
 */
import { CommandDefinitionId } from "@quorvane-ai/kiv-brand";
import type { CommandDefinition } from "@quorvane-ai/kiv-commands";
import { createUserMessage } from "@quorvane-ai/kiv-llm";
import type { PlanModeController } from "./plan-mode-controller.ts";

export function planCommand(planMode: PlanModeController): CommandDefinition {
  return {
    definitionId: CommandDefinitionId("@quorvane-ai/kiv-plan-mode"),
    name: "plan",
    description: "Have the agent plan before it changes anything",
    input: { hint: "[off|<prompt>]", attachments: true },
    handler({ agent, rawInput, attachments }) {
      const text = rawInput.trim();
      // Only the whole input counts: "OFF" leaves plan mode, while "off by one" is a prompt.
      if (text.toLowerCase() === "off") {
        if (attachments.length > 0) return { kind: "error", text: "/plan off takes no attachments." };
        planMode.set(agent.session, false);
        return { kind: "success", text: "Plan mode is off." };
      }
      // Comes before the followup, so that the step which handles the message finds the switch
      // pending.
      planMode.set(agent.session, true);
      // A blank text adds no part. Without attachments the command then only switches.
      const content = [...(text === "" ? [] : [{ type: "text", text } as const]), ...attachments];
      if (content.length > 0) agent.followup(createUserMessage({ content, source: { kind: "user" } }));
      return { kind: "success", text: "Plan mode is on. Leave it with /plan off." };
    },
  };
}
