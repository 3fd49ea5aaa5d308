/*
 * Tells the model how to ask for a missing setting: what it wants and why are required, proposed
 * values are optional rows. The handler checks the input again and drops unusable rows, so it
 * doesn't rely on this schema being kept.
 */
import type { ToolDefinition } from "@plenvaro/contracts/runs";

export const REQUEST_SETUP: Omit<ToolDefinition, "name"> = {
  description:
    "缺一项设置或一条连接、没有它做不下去时，请人来补。能查到的值放进 suggestions，人只用确认。已经设好的也可以提议改。",
  input_schema: {
    type: "object",
    properties: {
      setting: {
        type: "string",
        description: "要补哪一项：设置的 id 或名字，或者服务名，如 shopify。拿不准就写你要的东西，答复会列出有哪些",
      },
      why: { type: "string", description: "一句话，给来填的人看：为什么现在要" },
      suggestions: {
        type: "array",
        items: {
          type: "object",
          properties: { key: { type: "string" }, value: { type: "string" }, why: { type: "string" } },
          required: ["key", "value"],
        },
      },
    },
    required: ["setting", "why"],
  },
};
