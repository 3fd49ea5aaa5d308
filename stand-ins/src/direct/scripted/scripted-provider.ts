import { createHash } from "node:crypto";
import { canonicalJson, type JsonObject } from "@plenvaro/contracts";
import {
  type ChatMessage,
  estimateInputTokens,
  type ModelProvider,
  type ModelRef,
  type ToolSpec,
} from "@plenvaro/model-gateway";
import { CHARS_PER_TOKEN } from "../prompt/history.ts";

/** The rest of the server reads the provider "stub" as: no model is configured. */
const SCRIPTED_MODEL: ModelRef = { provider: "stub", model: "scripted-v1", region: "cn" };

export interface ScriptStep {
  text?: string;
  tool_calls?: { name: string; input: JsonObject; id?: string }[];
}

/** One step for each model turn, or a rule that reads the conversation. `turn` counts from 0. */
export type Script =
  | readonly ScriptStep[]
  | ((conversation: { messages: ChatMessage[]; turn: number; tools?: ToolSpec[]; seed?: number }) => ScriptStep);

/** A provider that needs no model. Equal requests get equal answers, and cost the same. */
export function scriptedProvider(options: { script: Script; ref?: ModelRef; seed?: number }): ModelProvider {
  const { script, ref = SCRIPTED_MODEL } = options;
  return {
    ref,
    async complete({ messages, tools, seed }) {
      const turn = messages.filter(({ role }) => role === "assistant").length;
      const step = typeof script === "function" ? script({ messages, turn, tools, seed }) : script[turn];
      const { text = "", tool_calls: calls = [] } = step ?? {};
      const tool_calls = calls.map((call, index) => ({ ...call, id: call.id ?? `call_${turn + 1}_${index + 1}` }));
      const request = canonicalJson({ messages, tools: tools ?? [], seed: seed ?? options.seed ?? 0 });
      const jitter = createHash("sha256").update(request).digest().readUInt8(8) % 4;
      const usage = {
        input_tokens: estimateInputTokens(messages, tools ?? [], CHARS_PER_TOKEN),
        output_tokens: Math.max(1, Math.ceil(text.length / CHARS_PER_TOKEN)) + jitter,
        cached_tokens: 0,
        cost_base: 0,
      };
      return { text, ...(tool_calls.length > 0 && { tool_calls }), usage };
    },
  };
}
