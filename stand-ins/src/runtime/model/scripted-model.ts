import type { ModelProvider, ModelRef } from "@plenvaro/model-gateway";
import { webBrainTurn, wrapUpBrainTurn } from "../../direct/scripted/brains.ts";
import { scriptedProvider } from "../../direct/scripted/scripted-provider.ts";
import { assistantTurn } from "./assistant.ts";
import { triageAnswer } from "./mail-triage.ts";

/**
 * The model behind all that is no run of the stub: it sorts mail and answers in the assistant's chat, by fixed rules. To
 * any other question it says nothing, as if no model were there. `ref` names the source that it stands for. That must
 * not be the provider "stub", which the server reads as "no model" and never asks.
 */
export function createScriptedModel(ref: ModelRef): ModelProvider {
  return scriptedProvider({
    ref,
    script({ messages, tools = [] }) {
      const turn = wrapUpBrainTurn(messages, tools) ?? webBrainTurn(messages, tools) ?? assistantTurn(messages, tools);
      return turn ?? { text: triageAnswer(messages) ?? "" };
    },
  });
}
