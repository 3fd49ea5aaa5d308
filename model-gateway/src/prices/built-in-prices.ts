/*
 * Holds a table of model prices grouped by vendor, as plain data without logic. Each vendor brings
 * its API hosts, its pricing page, the name of a parser and its own currency, so figures of two
 * vendors can't be compared or added without a look at `currency`. Within a vendor, each model has
 * separate prices for input, output and cached input, and `aliases` lists further names that share
 * a row. `id`, `label` and `parser` are independent: the vendor "moonshot" has the label "Kimi"
 * and the parser "kimi", so none can be derived from another.
 */
import type { PriceCatalog } from "./catalog.ts";

/**
 * All the vendors below share this one value, so changing it restates the age of every price in
 * the table. If only one vendor's rows are updated by hand, that vendor needs an `as_of` of its
 * own, or the others would look newer than they are. Cached prices have to be entered too, as they
 * follow no fixed share of the input price: "gpt-5-mini" has 0.025 against 0.25, a tenth, but
 * "gpt-4o" has 1.25 against 2.5, a half.
 */
const AS_OF = "2025-11-01";

/** List prices that hold until a refresh has read newer ones. They are proposals: a price that the user types wins. */
export const PRICE_CATALOG: PriceCatalog = {
  vendors: [
    {
      id: "quorvane",
      label: "Quorvane",
      hosts: ["api.quorvane.invalid"],
      currency: "CNY",
      source_url: "https://docs.quorvane.invalid/pricing",
      parser: "quorvane",
      as_of: AS_OF,
      models: [{ model: "quorvane-1", in: 2, out: 8, cached: 0.2 }],
    },
    {
      id: "openai",
      label: "OpenAI",
      hosts: ["api.openai.com"],
      currency: "USD",
      source_url: "https://platform.openai.com/docs/pricing",
      parser: "openai",
      as_of: AS_OF,
      models: [
        { model: "gpt-5", aliases: ["gpt-5-chat-latest"], in: 1.25, out: 10, cached: 0.125 },
        { model: "gpt-5-mini", in: 0.25, out: 2, cached: 0.025 },
        { model: "gpt-5-nano", in: 0.05, out: 0.4, cached: 0.005 },
        { model: "gpt-4.1", in: 2, out: 8, cached: 0.5 },
        { model: "gpt-4.1-mini", in: 0.4, out: 1.6, cached: 0.1 },
        { model: "gpt-4o", in: 2.5, out: 10, cached: 1.25 },
        { model: "gpt-4o-mini", in: 0.15, out: 0.6, cached: 0.075 },
        { model: "o3", in: 2, out: 8, cached: 0.5 },
        { model: "o4-mini", in: 1.1, out: 4.4, cached: 0.275 },
      ],
    },
    {
      id: "anthropic",
      label: "Anthropic",
      hosts: ["api.anthropic.com"],
      currency: "USD",
      source_url: "https://www.anthropic.com/pricing",
      parser: "none",
      as_of: AS_OF,
      models: [
        { model: "claude-opus-4-1", aliases: ["claude-opus-4-1-20250805"], in: 15, out: 75, cached: 1.5 },
        { model: "claude-sonnet-4-5", aliases: ["claude-sonnet-4-5-20250929"], in: 3, out: 15, cached: 0.3 },
        { model: "claude-haiku-4-5", aliases: ["claude-haiku-4-5-20251001"], in: 1, out: 5, cached: 0.1 },
      ],
    },
    {
      id: "google",
      label: "Google",
      hosts: ["generativelanguage.googleapis.com"],
      currency: "USD",
      source_url: "https://ai.google.dev/gemini-api/docs/pricing",
      parser: "none",
      as_of: AS_OF,
      models: [
        { model: "gemini-2.5-pro", in: 1.25, out: 10, cached: 0.125 },
        { model: "gemini-2.5-flash", in: 0.3, out: 2.5, cached: 0.03 },
        { model: "gemini-2.5-flash-lite", in: 0.1, out: 0.4, cached: 0.01 },
      ],
    },
    {
      id: "moonshot",
      label: "Kimi",
      hosts: ["api.moonshot.cn"],
      currency: "CNY",
      source_url: "https://platform.moonshot.cn/docs/pricing/chat",
      parser: "kimi",
      as_of: AS_OF,
      models: [{ model: "kimi-k2-0905-preview", in: 4, out: 16, cached: 1 }],
    },
    {
      id: "zhipu",
      label: "智谱",
      hosts: ["open.bigmodel.cn"],
      currency: "CNY",
      source_url: "https://docs.bigmodel.cn/cn/guide/start/pricing.md",
      parser: "zhipu",
      as_of: AS_OF,
      models: [
        { model: "glm-4.6", in: 2, out: 8, cached: 0.4 },
        { model: "glm-4.5-air", in: 0.8, out: 2, cached: 0.16 },
      ],
    },
    {
      id: "qwen",
      label: "通义千问",
      hosts: ["dashscope.aliyuncs.com"],
      currency: "CNY",
      source_url: "https://help.aliyun.com/zh/model-studio/models",
      parser: "none",
      parser_note: "这家按输入长度分档计价，用的是内置的最低一档",
      as_of: AS_OF,
      models: [
        { model: "qwen-max", aliases: ["qwen-max-latest"], in: 2.4, out: 9.6, cached: 0.48 },
        { model: "qwen-plus", aliases: ["qwen-plus-latest"], in: 0.8, out: 2, cached: 0.16 },
      ],
    },
  ],
};
