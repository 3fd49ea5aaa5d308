/*
 * Defines the tool with which a model loads one skill's instructions. execute checks the name,
 * finds the skill in the listing for the agent's view and then fetches its content, with
 * assertAvailable guarding both results. viewOf supplies that view here and also for the skills
 * that users call up, so both look in the same scope and working directory.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import { HarnessError } from "@quorvane-ai/kiv-error";
import {
  isModelInvocable,
  isSkillName,
  renderSkillContent,
  type SkillSummary,
  type SkillView,
} from "@quorvane-ai/kiv-skill";
import { defineTool } from "@quorvane-ai/kiv-tools";
import type {} from "@quorvane-ai/kiv-working-directory";
import type { Context } from "@quorvane-ai/trellon";

export const SKILL_TOOL = "skill";

const text = { type: "string", required: true } as const;

export const skillTool = (ctx: Context) =>
  defineTool({
    name: SKILL_TOOL,
    description:
      "Loads the full instructions of a skill from the skill catalog. Call it before you start on a task that a skill's description fits.",
    parameters: { name: { ...text, description: "The skill's name, exactly as the catalog gives it." } },
    output: {
      schema: {
        type: "object",
        properties: {
          name: text,
          provider: text,
          resourceBase: {
            oneOf: [
              { type: "object", properties: { kind: { ...text, const: "directory" }, path: text } },
              { type: "object", properties: { kind: { ...text, const: "url" }, url: text } },
              { type: "object", properties: { kind: { ...text, const: "opaque" }, description: text } },
            ],
          },
          content: text,
        },
      },
      // Skills that a user calls up are rendered by the same function, so the model reads the same
      // form either way.
      render: (_, skill) => [{ type: "text", text: renderSkillContent(skill) }],
    },
    // Loading changes nothing in this code, so several calls may run side by side.
    isConcurrencySafe: () => true,
    presentCall: ({ name }) => ({ card: "generic", kind: "read", title: `Load skill ${name}` }),
    async execute({ name }, { agent, signal }) {
      if (!isSkillName(name)) throw new HarnessError(`invalid skill name "${name}"`, "INVALID_SKILL_NAME");
      // Without an agent there is neither scope nor working directory to narrow the lookup, just
      // the signal.
      const view = agent ? await viewOf(ctx, agent, signal) : { signal };
      const listed = (await ctx.skills.list(view)).find((skill) => skill.name === name);
      // Checking the listing first means that the content of a skill closed to models is not even
      // fetched.
      assertAvailable(name, listed);
      // The file may have changed since it was listed.
      const skill = await ctx.skills.get(name, view);
      // The second check also narrows the type to the full skill, whose content is read next.
      assertAvailable(name, skill);
      const { provider, resourceBase, content } = skill;
      return { name, provider, ...(resourceBase && { resourceBase: { ...resourceBase } }), content };
    },
  });

export async function viewOf(ctx: Context, agent: Agent, signal: AbortSignal): Promise<SkillView> {
  return { scope: agent, cwd: await ctx.workingDirectory.ensure(agent, signal), signal };
}

/**
 * The type parameter keeps whatever the caller passes in, a summary or a full skill. An absent
 * skill and one closed to models get different error codes.
 */
function assertAvailable<Skill extends SkillSummary>(name: string, skill: Skill | undefined): asserts skill is Skill {
  if (!skill) throw new HarnessError(`skill "${name}" is unknown or no longer available`, "SKILL_NOT_FOUND");
  if (!isModelInvocable(skill)) {
    throw new HarnessError(`skill "${name}" is not available for model invocation`, "SKILL_NOT_INVOCABLE");
  }
}
