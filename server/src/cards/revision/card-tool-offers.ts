/*
 * Describes to the model the three tools by which a person's cards are listed, rewritten and
 * proposed again. All three share one condition, so a role is offered either the whole set or none
 * of it.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { ToolOffer } from "../../runs/run-part.ts";

const words = (description: string) => ({ type: "string", description });
const card_id = words("list_my_cards 给的 card_id");

export const CARD_TOOL_OFFERS: Record<string, ToolOffer> = {
  list_my_cards: offer("列出用户在这条职责下的卡：默认是等他决定的，past 为 true 是过去的。只读。", [], {
    past: { type: "boolean" },
    query: words("在过去的卡里找这几个字"),
  }),
  rewrite_card: offer("用户要改一张待批卡上的稿子时用。改完仍然等他批。", ["card_id", "feedback"], {
    card_id,
    feedback: words("他要怎么改"),
  }),
  restage_card: offer("用户要把一张过期或不要了的稿子重新出卡时用。新卡仍然等他批。", ["card_id"], {
    card_id,
    feedback: words("他要怎么改；没说就不给"),
  }),
};

function offer(description: string, required: string[], properties: JsonObject): ToolOffer {
  return {
    definition: { description, input_schema: { type: "object", properties, required } },
    // One scope must hold both: `approve` in another domain doesn't count.
    isFor: ({ scopes }) => scopes.some(({ domain, ops }) => domain === "approval" && ops.includes("approve")),
  };
}
