/*
 * Defines the two tools by which a run hands in a refund proposal or a reply draft, and picks
 * among them by the outputs that the run expects. The definitions are constant data: their
 * descriptions tell the model what several left-out fields fall back to, and `required` names the
 * one field that it must fill.
 */
import type { RunRequest, ToolDefinition } from "@plenvaro/contracts/runs";
import { DRAFT_TOOL, STAGE_TOOL } from "./tool-names.ts";

/**
 * That `amount` is above 0 is said in words only; the schema itself takes any number.
 */
const STAGE_DEF: ToolDefinition = {
  name: STAGE_TOOL,
  description: "Propose a refund on an order. Nothing is applied: it creates an approval item for a colleague.",
  input_schema: {
    type: "object",
    properties: {
      amount: { type: "number", description: "退多少，大于 0" },
      order_id: { type: "string", description: "订单 id（不填 = 这一轮读过的那张订单）" },
      currency: { type: "string", description: "币种（不填 = 订单的币种）" },
      reason: { type: "string", description: "为什么退" },
      notes: { type: "array", items: { type: "string" }, description: "写给审批人的说明" },
    },
    required: ["amount"],
  },
};

/**
 * `citations` may be left out, but each entry in it needs both the card's id and the quote.
 */
const DRAFT_DEF: ToolDefinition = {
  name: DRAFT_TOOL,
  description:
    "起草一封对外的回信，出一张卡等人审批。只有调了它才算出卡；有没有发出去，以它的回执为准。正文只写给收件人看的话。",
  input_schema: {
    type: "object",
    properties: {
      body: { type: "string", description: "正文，含称呼和落款" },
      to: {
        type: "array",
        items: { type: "string" },
        description: "收件地址（不填 = 读过的那张订单的邮箱，没有就回给来信人）",
      },
      subject: { type: "string", description: "主题（不填 = 沿用来信的主题）" },
      citations: {
        type: "array",
        description: "正文依据的事实卡",
        items: {
          type: "object",
          properties: { fact_card_id: { type: "string" }, quote: { type: "string" } },
          required: ["fact_card_id", "quote"],
        },
      },
      attachments: { type: "array", items: { type: "string" }, description: "附件的编号" },
      reply_to: { type: "string", description: "回的是哪一条消息（不填 = 这件事的来信）" },
    },
    required: ["body"],
  },
};

/** Offered exactly when the run is expected to produce them, whatever its allow-list says. */
export function outputToolDefs({ expectations: { outputs } }: RunRequest): ToolDefinition[] {
  // The refund tool comes first whatever the order of `outputs`, and a repeated output adds no
  // second copy. With neither expected, the list is empty.
  return [...(outputs.includes("staged_change") ? [STAGE_DEF] : []), ...(outputs.includes("draft") ? [DRAFT_DEF] : [])];
}
