/*
 * Answers web searches and questions to AI assistants with made-up results, and charges credits
 * for them. Both routes check the token, then the body, then the engine or platforms, and charge
 * last, so a request refused by one of these checks costs nothing.
 */
import { randomUUID } from "node:crypto";
import { catalogCreditsFor } from "@plenvaro/contracts/cloud";
import type { Context } from "hono";
import { z } from "zod";
import { type CloudFrame, jsonBodyOf, Refusal } from "../frame.ts";
import { SAMPLE_PRICING_CATALOG } from "../money/price-list.ts";
import { memberOf, StandInWalletError, type StandInWallet } from "../money/wallet.ts";

const ENGINES = ["google", "bing"];
const PLATFORMS = ["chatgpt", "perplexity", "gemini"];

const Query = z.strictObject({
  query: z.string().min(1).max(400),
  engine: z.string(),
  country: z.string().length(2),
  language: z.string(),
  device: z.enum(["desktop", "mobile"]).optional(),
});
/**
 * Lets unknown fields pass, unlike `Query`. At least one platform is needed, so the quantity
 * charged is never 0.
 */
const Probe = z.looseObject({ question: z.string().min(1), platforms: z.array(z.string()).min(1) });

/** Search results and the answers of AI assistants. Both are samples. */
export function addSearch(frame: CloudFrame, wallet: StandInWallet): void {
  // Reserves and settles in one go, since the results are ready by then. Where the catalog gives
  // no credits for the capability, the charge is 0.
  function charge(c: Context, capability: string, quantity: number): number {
    const { org_id, workspace_id } = frame.principalOf(c, "data");
    const credits = catalogCreditsFor(SAMPLE_PRICING_CATALOG.pricing, capability, quantity) ?? 0;
    const request_id = `req_${randomUUID()}`;
    const request = { org_id, workspace_id, capability, unit: "call", quantity, credits, request_id };
    try {
      return wallet.settle(wallet.reserve({ ...request, member: memberOf(c) }), quantity, credits);
    } catch (error) {
      if (error instanceof StandInWalletError) throw new Refusal(402, error.code, error.message);
      throw error;
    }
  }

  frame.app.post("/v1/search/serp", async (c) => {
    // `charge` looks up the caller again, but only at the end. This call turns a bad token away
    // before the body is read.
    frame.principalOf(c, "data");
    const query = await jsonBodyOf(c, Query);
    if (!ENGINES.includes(query.engine)) {
      throw new Refusal(400, "invalid_input", `官方数据接口查不了 ${query.engine}。`, { reason: "unsupported" });
    }
    const items = [1, 2, 3].map((position) => ({
      position,
      url: `https://result-${position}.example/`,
      domain: `result-${position}.example`,
      title: `示例结果 ${position}：${query.query}`,
      type: "organic",
    }));
    // `charge` runs while the answer is put together, so if credits are short it throws and the
    // items aren't sent.
    return c.json({ items, credits: charge(c, "search.serp", 1) });
  });
  frame.app.post("/v1/search/ai-answers", async (c) => {
    frame.principalOf(c, "data");
    const { question, platforms } = await jsonBodyOf(c, Probe);
    // One unknown platform refuses the whole request; there is no partial answer.
    const unknown = platforms.find((platform) => !PLATFORMS.includes(platform));
    if (unknown !== undefined) {
      throw new Refusal(400, "invalid_input", `官方数据接口问不了 ${unknown}。`, { reason: "unsupported" });
    }
    const results = platforms.map((platform) => ({ platform, text: `示例回答：${question}`, cited_urls: [] }));
    // Repeated platforms count each time: "gemini" twice gives 2 results and a quantity of 2.
    return c.json({ results, credits: charge(c, "search.ai_answer", platforms.length) });
  });
}
