/*
 * Describes `read_attachment` to the model: only `ref` is required, and without `part` or `query`
 * the call gets part 1.
 */
import type { ToolDefinition } from "@plenvaro/contracts/runs";

export const READ_ATTACHMENT: ToolDefinition = {
  name: "read_attachment",
  description:
    "按编号取回这条对话里一个附件的正文。长的分成几段：用 part 取某一段，或者用 query 找含有某个词的那一段。",
  input_schema: {
    type: "object",
    properties: {
      ref: { type: "string", description: "占位里「编号」后面那一串" },
      part: { type: "integer", description: "第几段，从 1 数起" },
      query: { type: "string", description: "要找的词，几个词用空格隔开" },
    },
    required: ["ref"],
  },
};
