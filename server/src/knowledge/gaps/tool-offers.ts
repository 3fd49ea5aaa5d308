/*
 * Describes to the model the tools for noting a knowledge gap and for trying or saving a way to
 * ask, and offers them to roles that may read knowledge.
 */
import type { RoleDefinition } from "@plenvaro/roles";
import type { ToolOffer } from "../../runs/run-part.ts";

const text = (description: string) => ({ type: "string", description });

/**
 * Only `kind` is required, since the other keys depend on it; `channelOf` checks those when a call
 * comes in. `open_id` and `chat_id` are not offered, and the handlers drop them if a model sends
 * them anyway.
 */
const CHANNEL_SCHEMA = {
  type: "object",
  description:
    "一条渠道。kind=sheet：登记到飞书在线表格（url 必填，title 可填表名）；kind=feishu_dm：给某人发飞书私信（name 必填，再给 email 或 mobile 之一用来找人）；kind=feishu_group：在飞书群里问（name = 群名）。",
  properties: {
    kind: { type: "string", enum: ["sheet", "feishu_dm", "feishu_group"] },
    url: text("sheet：表的链接"),
    title: text("sheet：表名（如「问题对接表」）"),
    name: text("feishu_dm：人名（可带职务）；feishu_group：群名"),
    email: text("feishu_dm：他在飞书里用的邮箱"),
    mobile: text("feishu_dm：他在飞书里用的手机号"),
  },
  required: ["kind"],
};

export const TOOL_OFFERS: Record<string, ToolOffer> = {
  note_knowledge_gap: offer(
    "记下一个知识库查不到的问题，系统会按说好的渠道去问同事。",
    { question: text("问题本身，一句话，不带客户的个人信息。") },
    ["question"],
  ),
  ask_route_try: offer(
    "试一下用户说的提问渠道通不通。通了，之前没问出去的问题会再问一次。",
    { channel: CHANNEL_SCHEMA },
    ["channel"],
  ),
  ask_route_save: offer(
    "存下用户亲口说定的提问渠道，以后同类问题照它去问。",
    {
      channels: { type: "array", items: CHANNEL_SCHEMA },
      category: text("哪一类问题，如 售后、物流。不填就是所有问题。"),
      all_roles: { type: "boolean", description: "用户说了所有岗位都这样问才填 true。" },
    },
    ["channels"],
  ),
};

function offer(description: string, properties: object, required: string[]): ToolOffer {
  return {
    definition: { description, input_schema: { type: "object", properties: { ...properties }, required } },
    // One and the same scope must have the knowledge domain and the "read" operation.
    isFor: ({ scopes }: RoleDefinition) =>
      scopes.some(({ domain, ops }) => domain === "knowledge" && ops.includes("read")),
  };
}
