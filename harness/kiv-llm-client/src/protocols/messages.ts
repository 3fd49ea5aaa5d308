/*
 * Builds the request body for "/v1/messages" and pairs it with the reader of the answer's stream.
 * The history first becomes alternating turns, then the cache mark is written into the last block.
 * Those turns help decide whether thinking can be asked for, and that in turn decides whether a
 * temperature may be sent, so the steps depend on their order. Tools that change in the middle of
 * a conversation travel as blocks in system turns and need an extra header.
 */
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { AnswerBlock, InputBlock, Message, SystemMessage, Tool } from "../conversation.ts";
import { FILLER_TEXT, historyFor, takesLateTools, toolInput } from "../history.ts";
import { type Model, offeredLevel } from "../model.ts";
import type { CallOptions, Protocol } from "../protocol.ts";
import { outputCap, thinkingBudget } from "../thinking-budget.ts";
import { messagesReader } from "./messages-reader.ts";

const TOOL_CHANGES_BETA = { "anthropic-beta": "mid-conversation-tool-changes-2026-07-01" };
/**
 * Handed to historyFor as the limit for call ids on this wire.
 */
const LONGEST_CALL_ID = 64;

/**
 * The content has to stay mutable: turnsOf appends to a turn it has already pushed, and markEnd
 * writes into the last block.
 */
type Turn = { role: "user" | "assistant" | "system"; content: JsonObject[] };

export const anthropicMessages: Protocol = {
  reader: messagesReader,

  request(model, { systemPrompt = "", messages, tools = [] }, options) {
    const { forcedTool, temperature } = options;
    const defers = takesLateTools(model);
    const turns = turnsOf(historyFor(model, messages, LONGEST_CALL_ID));
    const mark = cacheMark(options);
    // This changes the turns in place. Their blocks were built anew by turnsOf and its helpers, so
    // the caller's messages stay as they were.
    markEnd(turns, mark);
    const reasoning = reasoningFields(model, turns, options);
    // A model that reasons takes no temperature.
    const takesTemperature = reasoning === undefined && model.compat?.supportsTemperature !== false;
    // Spreading false or undefined adds no field, so an option that doesn't apply is absent from
    // the body. Thinking is disabled explicitly when the offered level is "off". If it was dropped
    // for another reason, such as a forced tool, the field is left out.
    const body: JsonObject = {
      model: model.id,
      max_tokens: outputCap(model, options),
      stream: true,
      ...(systemPrompt.trim() !== "" && { system: [{ type: "text", text: systemPrompt, ...mark }] }),
      messages: turns,
      ...(tools.length > 0 && {
        tools: tools.map((tool) => ({
          ...wireTool(tool),
          ...(defers && tool.deferLoading && { defer_loading: true }),
        })),
      }),
      ...(forcedTool !== undefined && { tool_choice: { type: "tool", name: forcedTool } }),
      ...(reasoning ?? (offeredLevel(model, options.reasoning) === "off" && { thinking: { type: "disabled" } })),
      ...(takesTemperature && temperature !== undefined && { temperature }),
    };
    // An empty list of added or removed tools has length 0 and doesn't call for the header.
    const changesTools =
      defers &&
      messages.some(
        (message) => message.role === "system" && (message.addedTools?.length || message.removedTools?.length),
      );
    return { path: "/v1/messages", body, ...(changesTools && { headers: TOOL_CHANGES_BETA }) };
  },
};

/** Nothing when the call doesn't think. */
function reasoningFields(model: Model, turns: readonly Turn[], options: CallOptions): JsonObject | undefined {
  if (model.compat?.adaptiveThinking) {
    const effort = offeredLevel(model, options.reasoning);
    // A forced tool rules out adaptive thinking, whatever the level. Returning undefined also lets
    // request send a temperature.
    if (effort === undefined || effort === "off" || options.forcedTool !== undefined) return undefined;
    return { thinking: { type: "adaptive" }, output_config: { effort } };
  }
  const budget = thinkingBudget(model, options);
  // System turns are left out of the check because one that follows the tool results would hide
  // them from the look at the last two turns.
  if (budget === undefined || answersUnthoughtCalls(turns.filter(({ role }) => role !== "system"))) return undefined;
  return { thinking: { type: "enabled", budget_tokens: budget } };
}

/** Thinking under a budget can't begin in the middle of a tool round, as it would after a change of models. */
function answersUnthoughtCalls(turns: readonly Turn[]): boolean {
  // After a user turn, an assistant turn of [tool_use] and a user turn of [tool_result], the
  // opening is "tool_use" and thinking is held back. Had the assistant turn begun with a thinking
  // block, it could go on.
  const opening = turns.at(-2)?.content[0]?.type;
  const isInRound = turns.at(-1)?.content.every(({ type }) => type === "tool_result") === true;
  return isInRound && opening !== "thinking" && opening !== "redacted_thinking";
}

/**
 * Roles have to alternate, beginning with the user, so neighbours of one role become one turn. A system turn may only
 * stand between the user's and the answer to it.
 */
function turnsOf(messages: readonly Message[]): Turn[] {
  const turns: Turn[] = [];
  // User and system blocks are gathered apart until an assistant message or the end. User A,
  // system S, user B thus become one user turn [A, B] followed by one system turn [S].
  const user: JsonObject[] = [];
  const system: JsonObject[] = [];
  const endQuestion = (): void => {
    // The filler stands in for a missing user turn, either ahead of a system turn or at the very
    // start. Without it a history that opens with the assistant would break the order of roles.
    if (user.length === 0 && (system.length > 0 || turns.length === 0)) user.push({ type: "text", text: FILLER_TEXT });
    // splice(0) hands the blocks to the turn and empties the buffer for the next question.
    if (user.length > 0) turns.push({ role: "user", content: user.splice(0) });
    if (system.length > 0) turns.push({ role: "system", content: system.splice(0) });
  };
  for (const message of messages) {
    const content = blocksOf(message);
    if (message.role !== "assistant") {
      // Tool results go in with the user's blocks, so the results of several calls in a row share
      // one turn.
      (message.role === "system" ? system : user).push(...content);
    } else if (content.length > 0) {
      // Between two assistant messages both buffers are empty and nothing is pushed. The last turn
      // is then still the assistant's, and the second message joins it. An assistant message
      // without content is skipped before this, so the questions around it merge.
      endQuestion();
      const last = turns.at(-1);
      if (last?.role === "assistant") last.content.push(...content);
      else turns.push({ role: "assistant", content });
    }
  }
  // Flushes what follows the last answer. An empty history gets its single filler turn here.
  endQuestion();
  return turns;
}

function blocksOf(message: Message): JsonObject[] {
  if (message.role === "system") return systemBlocks(message);
  const content = message.content.map(wireBlock);
  if (message.role !== "tool") return content;
  return [
    { type: "tool_result", tool_use_id: message.toolCallId, content, ...(message.isError && { is_error: true }) },
  ];
}

function systemBlocks({ content, addedTools = [], removedTools = [] }: SystemMessage): JsonObject[] {
  const change = (type: string, name: string): JsonObject => ({ type, tool: { type: "tool_reference", name } });
  // Removals stand before additions, so a tool named in both lists is taken away and then added
  // again.
  return [
    ...content.map(wireBlock),
    ...removedTools.map(({ name }) => change("tool_removal", name)),
    ...addedTools.map(({ name }) => change("tool_addition", name)),
  ];
}

function wireTool({ name, description, parameters }: Tool): JsonObject {
  return { name, description, input_schema: parameters };
}

function wireBlock(block: InputBlock | AnswerBlock): JsonObject {
  if (block.type === "text") return { type: "text", text: block.text };
  if (block.type === "image") {
    return { type: "image", source: { type: "base64", media_type: block.mediaType, data: block.data } };
  }
  if (block.type === "tool-call") {
    return { type: "tool_use", id: block.id, name: block.name, input: toolInput(block.arguments) };
  }
  const { thinking, signature = "", redacted } = block;
  return redacted ? { type: "redacted_thinking", data: signature } : { type: "thinking", thinking, signature };
}

function cacheMark({ cacheRetention }: CallOptions): JsonObject {
  if (cacheRetention === "none") return {};
  // Without a ttl the provider's default lifetime applies.
  return { cache_control: { type: "ephemeral", ...(cacheRetention === "long" && { ttl: "1h" }) } };
}

/** The provider caches all that stands before a mark, which is where the next request will go on. */
function markEnd(turns: readonly Turn[], mark: JsonObject): void {
  const last = turns.at(-1);
  // A closing assistant turn gets no mark. With retention "none" the mark is an empty object, and
  // assigning it changes nothing.
  if (last?.role !== "assistant") Object.assign(last?.content.at(-1) ?? {}, mark);
}
