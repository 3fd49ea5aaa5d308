/*
 * Describes to the model two tools for paid services: one that searches the catalogue and one that
 * drafts an order card from a service_id found there. Both are offered to the same roles, since
 * they share the isFor that is passed in.
 */
import type { RoleDefinition } from "@plenvaro/roles";
import type { ToolOffer } from "../../runs/run-part.ts";

const text = (description: string) => ({ type: "string", description });

/**
 * Only service_id is required for a draft, because lines belong to standard services and answers
 * to custom ones. The schema can't tell which kind a service is, so the descriptions say it.
 */
export const serviceToolOffers = (isFor: (role: RoleDefinition) => boolean): Record<string, ToolOffer> => ({
  find_service: {
    definition: {
      description: "在 Plenvaro 服务目录里找由真人来做的付费服务：价格、菜单和下单要答的问题。只找，不下单。",
      input_schema: { type: "object", properties: { need: text("需要什么，一句话") }, required: ["need"] },
    },
    isFor,
  },
  draft_service_order: {
    definition: {
      description: "起草一张下单卡。用户明说要下单时才用，service_id 先用 find_service 找到。批准之后才下单和扣积分。",
      input_schema: {
        type: "object",
        properties: {
          service_id: text("服务的 id"),
          lines: {
            type: "array",
            description: "标准件：菜单上的哪几项、各多少",
            items: {
              type: "object",
              properties: { item_id: text("菜单项的 id"), quantity: { type: "integer" } },
              required: ["item_id", "quantity"],
            },
          },
          answers: {
            type: "array",
            description: "定制：下单问题的回答",
            items: {
              type: "object",
              properties: { question_id: text("问题的 id"), answer: text("用户的回答") },
              required: ["question_id", "answer"],
            },
          },
        },
        required: ["service_id"],
      },
    },
    isFor,
  },
});
