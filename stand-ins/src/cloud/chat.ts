import { randomUUID } from "node:crypto";
import { roundCredits } from "@plenvaro/contracts/cloud";
import { z } from "zod";
import { type CloudFrame, jsonBodyOf, Refusal } from "./frame.ts";
import { SAMPLE_PRICING_CATALOG } from "./money/price-list.ts";
import { memberOf, StandInWalletError, type StandInWallet } from "./money/wallet.ts";

const USAGE = { prompt_tokens: 1000, completion_tokens: 100 };

/** A chat call as it came in. */
export interface ChatCall {
  workspace_id: string;
  model: string;
  member: string | undefined;
  position: string | undefined;
}

/** The models that are paid with credits. They all give the same answer. */
export function addChat(frame: CloudFrame, wallet: StandInWallet) {
  const chat = { answer: "好的。", calls: [] as ChatCall[] };
  const rates = SAMPLE_PRICING_CATALOG.pricing.entries.flatMap((entry) => ("models" in entry ? entry.models : []));

  frame.app.get("/v1/ai/models", (c) => {
    frame.principalOf(c, "ai");
    return c.json({ data: rates.map(({ model }) => ({ id: model })) });
  });
  frame.app.post("/v1/ai/chat/completions", async (c) => {
    const { org_id, workspace_id } = frame.principalOf(c, "ai");
    const { model } = await jsonBodyOf(c, z.looseObject({ model: z.string() }));
    const rate = rates.find((each) => each.model === model);
    if (!rate) throw new Refusal(404, "not_found", `没有模型 ${model}`, { reason: "not_found" });
    const member = memberOf(c);
    const credits = roundCredits((USAGE.prompt_tokens * rate.in + USAGE.completion_tokens * rate.out) / 1000);
    const request = { org_id, workspace_id, capability: "ai.chat", unit: "call", quantity: 1, credits, member };
    try {
      wallet.settle(wallet.reserve({ ...request, request_id: `req_${randomUUID()}` }), 1, credits);
    } catch (error) {
      if (error instanceof StandInWalletError) throw new Refusal(402, error.code, error.message);
      throw error;
    }
    chat.calls.push({ workspace_id, model, member, position: c.req.header("x-plenvaro-position") });
    const message = { role: "assistant", content: chat.answer };
    const events = [
      { model, choices: [{ index: 0, delta: message, finish_reason: "stop" }] },
      { model, choices: [], usage: USAGE },
    ];
    const body = [...events.map((event) => JSON.stringify(event)), "[DONE]"]
      .map((line) => `data: ${line}\n\n`)
      .join("");
    return c.body(body, 200, { "content-type": "text/event-stream" });
  });
  return chat;
}
