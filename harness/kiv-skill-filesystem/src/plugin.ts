import type {} from "@quorvane-ai/kiv-fs";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { SkillFileProvider } from "./provider.ts";

export const name = "skill-filesystem";
export const inject = ["skills"];

const positive = (fallback: number) => Schema.natural().min(1).default(fallback);

export const Config = Schema.object({
  kivHome: Schema.string().description("Its directory skills is a root; by default the harness home."),
  agentsHome: Schema.string().description("The same for a second home; by default $KIV_AGENTS_HOME, or ~/.agents."),
  watch: Schema.boolean().default(true).description("Follows what other programs change in the roots."),
  watchUsePolling: Schema.boolean().default(false).description("For file systems that send no change notifications."),
  watchStabilityThresholdMs: positive(200).description("How long a file must rest before its change counts."),
  watchPollIntervalMs: positive(500).description("How often to poll, also for roots that don't exist yet."),
  watchMaxProjects: positive(32).description("How many projects keep their roots watched."),
  watchFollowSymlinks: Schema.boolean().default(true).description("Watches the targets of symbolic links."),
}).default({});

export type SkillFilesConfig = Resolved<typeof Config>;

const MUTATING_TOOLS = new Set<unknown>(["write", "edit", "apply_patch"]);

/** Offers the skills that lie in the project and in the person's homes. */
export function apply(ctx: Context, config: SkillFilesConfig): void {
  ctx.skills.registerProvider((control) => {
    const provider = new SkillFileProvider(ctx, config, control);
    ctx.effect(() => () => provider.dispose(), "skill-filesystem watcher");
    // A watcher would report the agent's own change too late for its next step.
    ctx.on("fs/observed", ({ displayPath, targetKey }, _, actor) => {
      if ("name" in actor && MUTATING_TOOLS.has(actor.name)) provider.noteMutation([displayPath, targetKey]);
    });
    return provider;
  });
}
