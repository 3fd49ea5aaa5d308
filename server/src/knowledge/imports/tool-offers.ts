/*
 * Describes the knowledge tools to the model and decides which roles are offered them. Each entry
 * pairs a description and input schema with an `isFor` test on the role definition: importing and
 * tidying need read access to knowledge, while proposing a toggle needs a capability.
 */
import { capabilitiesOf, type RoleDefinition } from "@plenvaro/roles";
import type { ToolOffer } from "../../runs/run-part.ts";

const listOf = (description: string) => ({ type: "array", items: { type: "string" }, description });

export const TOOL_OFFERS: Record<string, ToolOffer> = {
  import_knowledge_source: {
    definition: {
      description:
        "把网页或文件里的事实学进知识库。它在后台做，结果会记在对话里。只有用户亲口给的资料才会直接生效，别的只记成待定。",
      input_schema: {
        type: "object",
        properties: {
          urls: listOf("完整的链接，照抄用户给的，不要缩写。"),
          attachments: listOf("文件名：对话里附上的，或者已经传到知识库的。"),
          retry: { type: "boolean", description: "重读这个对话里上一次没读成的资料。" },
        },
      },
    },
    isFor: readsKnowledge,
  },
  tidy_knowledge: {
    definition: {
      description: "整理知识库：统一产品名，合并重复的，重新查矛盾。只在用户亲口让整理时用。",
      input_schema: { type: "object", properties: {} },
    },
    isFor: readsKnowledge,
  },
  propose_knowledge_toggle: {
    definition: {
      description: "提请停用或重新启用几条知识。会出一张卡，有人批准了才生效。",
      input_schema: {
        type: "object",
        properties: {
          action: { type: "string", enum: ["disable", "enable"] },
          ids: listOf("知识的 id，search_facts 查得到。"),
          reason: { type: "string", description: "为什么，一句话。" },
        },
        required: ["action", "ids"],
      },
    },
    isFor: (role) => capabilitiesOf(role).includes("support_knowledge"),
  },
};

/**
 * Domain and operation must meet in one scope. A role that reads another domain and only writes
 * knowledge doesn't pass.
 */
function readsKnowledge({ scopes }: RoleDefinition): boolean {
  return scopes.some(({ domain, ops }) => domain === "knowledge" && ops.includes("read"));
}
