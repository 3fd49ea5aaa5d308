import type { Actor } from "@plenvaro/contracts";
import type { ToolCall, ToolDefinition, ToolResult } from "@plenvaro/contracts/runs";
import { READ_SKILL_TOOL } from "@plenvaro/stand-ins/direct";
import { messageOf } from "@quorvane-ai/kiv-error";

/** The skills as one person in one position has them. */
export interface SkillRegistry {
  /** The layer that the skill's text comes from. */
  tierOf(name: string, actor: Required<Actor>): string;
  /** As Markdown. Nothing when the library holds none, or the person has excluded the skill. */
  textOf(name: string, actor: Required<Actor>): string | undefined | Promise<string | undefined>;
}

export const READ_SKILL_DEFINITION: ToolDefinition = {
  name: READ_SKILL_TOOL,
  description: "读一个技能的全文。名字照「# skills」索引里写的抄；做这类事之前先读。",
  input_schema: { type: "object", properties: { name: { type: "string", description: "技能名" } }, required: ["name"] },
};

export async function readSkill(registry: SkillRegistry, { input, request }: ToolCall): Promise<ToolResult> {
  const name = typeof input.name === "string" ? input.name.trim() : "";
  if (name === "") return { status: "error", reason: "要给一个技能名（照索引里写的抄）" };
  if (!request.skills.some((skill) => skill.name === name)) {
    return { status: "blocked", reason: `这条职责没有这个技能：${name}` };
  }
  try {
    const text = (await registry.textOf(name, request.actor))?.trim();
    if (text) return { status: "ok", data: text };
    return { status: "error", reason: `读不到「${name}」：技能库里还没有它的正文，或者你把它排除了` };
  } catch (error) {
    return { status: "error", reason: `没读到：${messageOf(error)}` };
  }
}
