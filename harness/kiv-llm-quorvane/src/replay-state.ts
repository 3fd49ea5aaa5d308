import { type AssistantMessage, isModelSource, LlmError } from "@quorvane-ai/kiv-llm";
import { isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";

/** What the provider wants back of one content block. */
export interface ReplayEntry {
  readonly type: "text" | "reasoning" | "tool-call";
  /** The provider's proof that the reasoning is its own. */
  readonly signature?: string;
}

const KIND = "quorvane-messages";
const VERSION = 1;
const REPLAYED = new Set<unknown>(["text", "reasoning", "tool-call"]);

/** What an answer needs to be sent back later, with one entry for each of its blocks. */
export function replayStateOf(model: string, entries: readonly ReplayEntry[]): JsonObject {
  const blocks = entries.map((entry): JsonObject => ({ ...entry }));
  return { response: { kind: KIND, version: VERSION, model }, blocks };
}

/** The entries to apply when the message goes to `model`. None when there is no state, or another model wrote it. */
export function validateReplay(message: AssistantMessage, model: string): readonly ReplayEntry[] | undefined {
  const { source, content } = message;
  if (!isModelSource(source) || source.replayState === undefined) return undefined;
  const state: unknown = source.replayState;
  if (!isJsonObject(state) || !isJsonObject(state.response)) throw invalid("state is not an object");
  const { response, blocks } = state;
  if (response.kind !== KIND || response.version !== VERSION) throw invalid("unsupported kind or version");
  if (response.model !== source.model) throw invalid("model does not match assistant source model");
  if (!Array.isArray(blocks) || blocks.length !== content.length) throw invalid("block count mismatch");
  for (const [position, entry] of blocks.entries()) {
    const isMatch = isJsonObject(entry) && REPLAYED.has(entry.type) && entry.type === content[position]?.type;
    if (!isMatch) throw invalid("block type mismatch");
    const { type, signature } = entry;
    if (signature !== undefined && (type !== "reasoning" || typeof signature !== "string")) {
      throw invalid("invalid signature");
    }
  }
  return response.model === model ? (blocks as unknown as ReplayEntry[]) : undefined;
}

function invalid(detail: string): LlmError {
  return new LlmError(`Quorvane Messages replay: ${detail}`, "INVALID_REPLAY_STATE");
}
