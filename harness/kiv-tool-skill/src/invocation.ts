import type { PreStep } from "@quorvane-ai/kiv-agent";
import { createUserMessage, type UserMessage } from "@quorvane-ai/kiv-llm";
import { isUserInvocable, renderSkillContent } from "@quorvane-ai/kiv-skill";
import type { Context } from "@quorvane-ai/trellon";
import { viewOf } from "./skill-tool.ts";

/** "/name" as a word of its own, so that paths and addresses call up nothing. */
const SKILL_GESTURE = /(?<!\S)\/([a-z0-9-]+)(?=[.,;:!?]?(?!\S))/g;

/** The instructions of the skills that a person calls up in the messages of a step. */
export async function invokedSkills(ctx: Context, { agent, messages, signal }: PreStep): Promise<UserMessage[]> {
  const names = invokedNames(messages);
  if (names.size === 0) return [];
  const view = await viewOf(ctx, agent, signal);
  const invoked: UserMessage[] = [];
  for (const name of names) {
    const skill = await ctx.skills.get(name, view);
    signal.throwIfAborted();
    if (!skill || !isUserInvocable(skill)) continue;
    const source = { kind: "skill-invocation", name, form: "instructions" };
    invoked.push(createUserMessage({ content: [{ type: "text", text: renderSkillContent(skill) }], source }));
  }
  return invoked;
}

function invokedNames(messages: readonly UserMessage[]): Set<string> {
  const blocks = messages.flatMap(({ source, content }) => (source.kind === "user" ? content : []));
  const gestures = blocks.flatMap((block) => (block.type === "text" ? [...block.text.matchAll(SKILL_GESTURE)] : []));
  return new Set(gestures.map(([, name = ""]) => name));
}
