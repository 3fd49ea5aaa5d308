/*
 * Builds the `permission` command around the preset service. Blank input reports the current
 * preset and the choices, an unknown name gives an error that lists them, and a known name is
 * applied to the agent's session.
 */
import { CommandDefinitionId } from "@quorvane-ai/kiv-brand";
import type { CommandDefinition } from "@quorvane-ai/kiv-commands";
import type { PermissionPresetService } from "./permission-preset-service.ts";

export function permissionCommand(presets: PermissionPresetService): CommandDefinition {
  return {
    definitionId: CommandDefinitionId("@quorvane-ai/kiv-permission-presets"),
    name: "permission",
    description: "View or choose what this session may do",
    input: { hint: "[<preset>]" },
    handler({ agent: { session }, rawInput }) {
      const name = rawInput.trim();
      const names = presets.names();
      const choice = `Presets: ${names.join(", ")}`;
      if (name === "") return { kind: "success", text: `Permission: ${presets.current(session)}\n${choice}` };
      if (!names.includes(name)) return { kind: "error", text: `There is no preset "${name}". ${choice}` };
      // A refused "auto" leaves here as an exception, not as an error result. The callback runs
      // only when the approval policy differs.
      presets.apply(session, name, (policy) => session.append("approval/policy", { policy }));
      return { kind: "success", text: `Permission: ${name}` };
    },
  };
}
