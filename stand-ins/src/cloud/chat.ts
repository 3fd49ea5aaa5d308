/*
 * Lists the priced models and answers chat calls as a stream of events, at a fixed usage per call.
 * A call is matched to its rate, paid from the wallet, noted in calls and only then answered: by
 * the script if there is one, otherwise with the fixed answer. The returned object is read anew on
 * each request, so its owner can change answer or script between calls.
 */
import { randomUUID } from "node:crypto";
import { roundCredits } from "@plenvaro/contracts/cloud";
import type { ModelProvider } from "@plenvaro/model-gateway";
import { type CloudFrame, jsonBodyOf, Refusal } from "./frame.ts";
import { ChatRequest, messagesOf, toolsOf } from "./models/chat-request.ts";
import { sseOf } from "./models/event-stream.ts";
import { SAMPLE_PRICING_CATALOG } from "./money/price-list.ts";
import { memberOf, StandInWalletError, type StandInWallet } from "./money/wallet.ts";

/**
 * The price and the reported usage both come from here, however long the messages are.
 */
const USAGE = { prompt_tokens: 1000, completion_tokens: 100 };
/** A person reads along in the assistant's chat. */
const PIECE_EVERY_MS = 15;
/**
 * Up to eight characters a piece, line breaks included: 20 characters give 8, 8 and 4. The u flag
 * keeps a surrogate pair together.
 */
const PIECES = /[^]{1,8}/gu;

/** A chat call as it came in. */
export interface ChatCall {
  workspace_id: string;
  model: string;
  member: string | undefined;
  position: string | undefined;
}

interface ChatDesk {
  /** What all models say while there is no script. */
  answer: string;
  script: Pick<ModelProvider, "complete"> | undefined;
  calls: ChatCall[];
}

/** The models that are paid with credits. They all give the same answer. */
export function addChat(frame: CloudFrame, wallet: StandInWallet): ChatDesk {
  const chat: ChatDesk = { answer: "好的。", script: undefined, calls: [] };
  // Entries of the price list without models are priced in some other way and are left out.
  const rates = SAMPLE_PRICING_CATALOG.pricing.entries.flatMap((entry) => ("models" in entry ? entry.models : []));

  frame.app.get("/v1/ai/models", (c) => {
    frame.principalOf(c, "ai");
    return c.json({ data: rates.map(({ model }) => ({ id: model })) });
  });
  frame.app.post("/v1/ai/chat/completions", async (c) => {
    const { org_id, workspace_id } = frame.principalOf(c, "ai");
    const asked = await jsonBodyOf(c, ChatRequest);
    const { model } = asked;
    // A model without a rate is refused before anything is charged.
    const rate = rates.find((each) => each.model === model);
    if (!rate) throw new Refusal(404, "not_found", `没有模型 ${model}`, { reason: "not_found" });
    const member = memberOf(c);
    // Rates are per 1000 tokens: with 2 in and 8 out, (1000 * 2 + 100 * 8) / 1000 gives 2.8
    // credits before rounding.
    const credits = roundCredits((USAGE.prompt_tokens * rate.in + USAGE.completion_tokens * rate.out) / 1000);
    const request = { org_id, workspace_id, capability: "ai.chat", unit: "call", quantity: 1, credits, member };
    try {
      // Paid before the answer is made: a wallet error ends the call with 402, without an entry in
      // calls and without running the script. Other errors pass through unchanged.
      wallet.settle(wallet.reserve({ ...request, request_id: `req_${randomUUID()}` }), 1, credits);
    } catch (error) {
      if (error instanceof StandInWalletError) throw new Refusal(402, error.code, error.message);
      throw error;
    }
    chat.calls.push({ workspace_id, model, member, position: c.req.header("x-plenvaro-position") });
    const { signal } = c.req.raw;
    const [messages, tools] = [messagesOf(asked), toolsOf(asked)];
    const meta = { workspace_id, assignment_id: "", role_id: "", run_id: "", purpose: "chat" };
    const { text, tool_calls = [] } = (await chat.script?.complete({ messages, tools, signal, meta })) ?? {
      text: chat.answer,
    };
    // Only a scripted answer to a request with tools comes in pieces with pauses; other text goes
    // out whole and without delay.
    const isWatched = chat.script !== undefined && tools.length > 0;
    // Text comes before the tool calls. Each tool call fills one event with its complete
    // arguments, and index is its place in the list.
    const deltas = [
      ...(isWatched ? (text.match(PIECES) ?? []) : [text]).map((content) => ({ role: "assistant", content })),
      ...tool_calls.map(({ id, name, input }, index) => ({
        role: "assistant",
        tool_calls: [{ index, id, type: "function", function: { name, arguments: JSON.stringify(input) } }],
      })),
    ];
    // The order matters to a reader: the deltas, then an empty delta with the finish reason, then
    // the usage with no choices at all.
    const events = [
      ...deltas.map((delta) => ({ model, choices: [{ index: 0, delta }] })),
      { model, choices: [{ index: 0, delta: {}, finish_reason: tool_calls.length > 0 ? "tool_calls" : "stop" }] },
      { model, choices: [], usage: USAGE },
    ];
    return sseOf(events, isWatched ? PIECE_EVERY_MS : 0, signal);
  });
  return chat;
}
