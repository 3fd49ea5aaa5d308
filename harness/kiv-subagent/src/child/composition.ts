/*
 * Decides what a child runs under: the metadata of its session, its preset, its persona and its
 * tools. The metadata is settled before the session exists. Once the agent has a context, the
 * preset is mounted or taken over from the parent, and the delegation notice, persona and tool
 * restriction are put on top. Filters are combined beforehand, so that the restriction applied
 * here already includes the creator's.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import type { SessionMeta } from "@quorvane-ai/kiv-session";
import { PERSONA_PREFIX_SECTION } from "@quorvane-ai/kiv-system-prompt";
import type { ToolFilter } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { SubagentError } from "../errors.ts";
import type { StartRequest } from "../provider.ts";

export type Composition = Pick<StartRequest, "agentPreset" | "persona" | "toolFilter">;

/** What this package uses of the service for agent presets. */
interface AgentPresets {
  composedPreset(ctx: Context): string | undefined;
  mount(ctx: Context, preset: string): Promise<unknown>;
  composeFrom(ctx: Context, parentCtx: Context): unknown;
}

const SUBAGENT_DELEGATION_CONTEXT =
  "You are a subagent: another agent has handed you a task. No person reads along. You can't ask one, and nothing " +
  "that needs an approval will get it, so stay within your permissions and report what they kept you from doing. " +
  "Your last message goes to the agent that started you: make it complete in itself.";

const presetsOf = (ctx: Context): AgentPresets | undefined => ctx.get("agentPresets") as AgentPresets | undefined;

export function childSessionMeta(parent: Agent, depth: number, isSeeded: boolean, preset?: string): SessionMeta {
  const { cwd } = parent.session.header;
  // The parent's preset is written down by name if none was asked for. A restoration passes that
  // name back in, and so mounts the same preset whatever the root then runs under.
  const agentPreset = preset ?? presetsOf(parent.ctx)?.composedPreset(parent.ctx);
  return {
    ...(cwd !== undefined && { cwd }),
    ...(agentPreset !== undefined && { agentPreset }),
    parentSession: parent.id,
    isSeeded,
    origin: "subagent",
    delegationDepth: depth,
  };
}

/** A child runs under the preset that was selected for it, or else under its parent's. */
export async function applyChildComposition(
  childCtx: Context,
  parent: Agent | undefined,
  composition: Composition,
): Promise<void> {
  const presets = presetsOf(childCtx);
  if (composition.agentPreset === undefined) {
    // Without the service there is nothing to take over, and the child gets only the overrides.
    if (parent !== undefined) presets?.composeFrom(childCtx, parent.ctx);
  } else if (presets === undefined) {
    // A preset that was asked for by name is not dropped silently: the start fails.
    throw new SubagentError("selecting a child agent preset requires the agent-presets service", "PRESET_UNAVAILABLE");
  } else {
    await presets.mount(childCtx, composition.agentPreset);
  }
  // Runs only after the preset has been mounted or taken over, so a failed mount leaves no
  // overrides behind.
  applyChildOverrides(childCtx, composition);
}

function applyChildOverrides({ systemPrompt, tools }: Context, { persona, toolFilter }: Composition): void {
  systemPrompt.context({
    name: "subagent:delegation",
    order: systemPrompt.getContextOrder("SUBAGENT_DELEGATION"),
    text: SUBAGENT_DELEGATION_CONTEXT,
  });
  if (persona !== undefined) {
    const order = systemPrompt.getSectionOrder("DEPLOYMENT_PERSONA_PREFIX");
    systemPrompt.section({ name: PERSONA_PREFIX_SECTION, order, text: persona });
  }
  if (toolFilter !== undefined) tools.restrict(toolFilter);
}

/** Admits what both admit: nobody gets at a tool by way of a child. */
export function narrowToolFilter(outer: ToolFilter | undefined, own: ToolFilter | undefined): ToolFilter | undefined {
  if (outer === undefined || own === undefined) return outer ?? own;
  // Outer [read, write] and own [read, bash] leave [read]. If only one side has a list, that list
  // holds. An empty intersection stays as an empty list, since leaving it out would lift the
  // limit.
  const allow = own.allow?.filter((name) => outer.allow?.includes(name) ?? true) ?? outer.allow;
  // Denials add up: [bash] and [bash, write] give [bash, write]. With no list on either side the
  // key is left out.
  const deny = (outer.deny ?? own.deny) && [...new Set([...(outer.deny ?? []), ...(own.deny ?? [])])];
  return { ...(allow && { allow }), ...(deny && { deny }) };
}
