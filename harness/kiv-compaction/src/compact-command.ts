/*
 * Offers the engine's compaction as a command without arguments, and turns what comes back into a
 * text for whoever typed it.
 */
import { CommandDefinitionId } from "@quorvane-ai/kiv-brand";
import type { CommandDefinition } from "@quorvane-ai/kiv-commands";
import { errorChain } from "@quorvane-ai/kiv-llm";
import type { CompactionEngine } from "./engine.ts";
import { ManualCompactionError } from "./errors.ts";

export function compactCommand(engine: CompactionEngine): CommandDefinition {
  return {
    definitionId: CommandDefinitionId("@quorvane-ai/kiv-compaction"),
    name: "compact",
    description: "Replace the older part of the conversation by a summary",
    async handler({ agent, rawInput, commandId, signal }) {
      if (rawInput.trim() !== "") return { kind: "error", text: "/compact takes no arguments." };
      try {
        const result = await engine.compact(agent, { sourceCommandId: commandId, signal });
        // An undefined result means no older part existed, which is no failure.
        if (!result) return { kind: "success", text: "There is nothing to compact yet." };
        return { kind: "success", text: "The conversation is compacted.", sourceEventSeq: result.checkpointSeq };
      } catch (error) {
        // Only the engine's own failures become an answer. Anything else, such as the reason of an
        // aborted signal, goes on to the caller.
        if (error instanceof ManualCompactionError) return { kind: "error", text: errorChain(error) };
        throw error;
      }
    },
  };
}
