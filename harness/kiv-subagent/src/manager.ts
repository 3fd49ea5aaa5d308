/*
 * Starts, messages, interrupts and takes down the children of an agent registry. The shared state
 * lives in one Trees object: resident activations, startups under way and roots that are closing.
 * Starting and delivering go through modules imported on demand, while interrupting and teardown
 * work on that state directly. Every teardown of a whole tree first bars new work where the root
 * still lives, then aborts startups, disposes of activations and waits for both.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import type { MessageId } from "@quorvane-ai/kiv-brand";
import { type ContentBlock, errorChain } from "@quorvane-ai/kiv-llm";
import type { SessionId } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import { type TreeHooks, Trees } from "./activations/trees.ts";
import { installSubagentArchiveAdmission } from "./archive-admission.ts";
import type { PromptOptions } from "./delivery.ts";
import { SubagentError } from "./errors.ts";
import type { StartRequest, SubagentProvider, SubagentRun } from "./provider.ts";

export type InterruptAuthority = { readonly kind: "user" } | { readonly kind: "ancestor"; readonly agent: Agent };

/** Runs the children of one agent registry. What builds, feeds and settles them loads with the first child. */
export class SubagentManager {
  readonly trees: Trees;

  constructor(ctx: Context, hooks: TreeHooks) {
    // The trees get a context of their own, which the effect below disposes of only after the
    // drain has settled, even if it failed.
    const owner = ctx.plugin({ name: "activationOwner", apply: () => {} });
    const trees = new Trees(ctx, owner.ctx, hooks);
    this.trees = trees;
    installSubagentArchiveAdmission(ctx, (agent) => trees.activationOf(agent)?.ancestors, hooks.identityOf);
    ctx.on("agent/disposed", ({ agent }) => this.follow(agent));
    ctx.on("agent/pending-work", ({ agent, waitUntil }) => {
      // Reports the agent's subagent work as pending, so that whoever raised the event can wait
      // for it.
      if (trees.hasWork(agent)) waitUntil(trees.waitForWork(agent));
    });
    ctx.effect(() => () => this.drain().finally(() => owner.dispose()), "subagents.manager()");
  }

  async start(request: StartRequest, provider: SubagentProvider): Promise<SubagentRun> {
    const { trees } = this;
    trees.assertAdmitting(request.parent);
    // The import runs inside the tracked stretch, so a teardown can abort a start that is still
    // loading its code.
    return trees.trackStartup(trees.rootOf(request.parent), request.signal, async (signal) =>
      (await import("./start.ts")).startChild(trees, provider, request, signal),
    );
  }

  async sendMessage(
    sender: Agent,
    targetId: SessionId,
    content: readonly ContentBlock[],
    { signal }: { readonly signal: AbortSignal },
  ): Promise<MessageId> {
    return (await import("./delivery.ts")).sendMessage(this.trees, sender, targetId, content, signal);
  }

  async deliverPrompt(
    childId: SessionId,
    content: readonly ContentBlock[],
    options: PromptOptions,
  ): Promise<MessageId> {
    return (await import("./delivery.ts")).deliverPrompt(this.trees, childId, content, options);
  }

  /** Ends what a child is doing. One that isn't live, or is closing, is left alone. */
  interrupt(targetId: SessionId, authority: InterruptAuthority): void {
    // Only an ancestor has to prove its right. The user may interrupt any resident child.
    if (authority.kind === "ancestor") this.assertMayInterrupt(authority.agent, targetId);
    const target = this.trees.resident.get(targetId);
    if (target === undefined || target.closing) return;
    // Any ancestor is reported as "parent", even one several levels up.
    target.interrupt({ kind: authority.kind === "user" ? "user" : "parent" });
  }

  /** Takes the trees of these roots down. They admit nothing more for as long as the root lives. */
  async drainDescendants(agents: readonly Agent[]): Promise<void> {
    const { trees } = this;
    // Children and agents no longer live are dropped from the list, so passing a child here
    // doesn't take down its tree.
    const roots = new Set(agents.filter((agent) => trees.isLive(agent) && !trees.isDelegated(agent)));
    // Marked before the teardown, or a new child could start while the old ones are being disposed
    // of.
    for (const root of roots) trees.closingRoots.add(root);
    await this.takeDown((root) => roots.has(root), "scoped activation(s)");
  }

  private assertMayInterrupt(agent: Agent, targetId: SessionId): void {
    const refuse = (message: string): never => {
      throw new SubagentError(message, "UNAUTHORIZED");
    };
    // An agent object that is no longer live is refused, even if it still carries a valid id.
    if (!this.trees.isLive(agent)) refuse(`interrupting "${targetId}" requires the exact live ancestor agent`);
    if (agent.id === targetId) refuse(`agent "${agent.id}" cannot interrupt itself`);
    const target = this.trees.resident.get(targetId);
    // Not an error: the caller finds no resident target either and does nothing.
    if (target === undefined) return;
    // The ancestor's id alone is not enough. Both must also hang from the very same root object.
    if (!target.ancestors.includes(agent.id) || target.root !== this.trees.rootOf(agent)) {
      refuse(`subagent "${targetId}" is not a live descendant of agent "${agent.id}"`);
    }
  }

  /** A child's activation ends with its agent, and a tree with its root. */
  private follow(disposed: Agent): void {
    const { trees } = this;
    trees.closingRoots.delete(disposed);
    // A disposed child has an activation, which is disposed of. Without one the agent is taken for
    // a root, and what remains under it is taken down; for an agent without children that is
    // nothing.
    const teardown =
      trees.activationOf(disposed)?.dispose() ?? this.takeDown((root) => root === disposed, "orphaned activation(s)");
    // Nobody awaits this teardown, so its failure is logged here instead of going unhandled.
    teardown.catch((error: unknown) => trees.warn(`subagent teardown after "${disposed.id}": ${errorChain(error)}`));
  }

  private drain(): Promise<void> {
    // Set before anything is collected, so the sweep below can't miss a later start.
    this.trees.isClosed = true;
    return this.takeDown(() => true, "activation(s)");
  }

  private async takeDown(isMeant: (root: Agent) => boolean, subject: string): Promise<void> {
    const { trees } = this;
    // Copied into an array, since the set may change while the teardown awaits.
    const startups = [...trees.materializations].filter(({ root }) => isMeant(root));
    // Startups are aborted before the activations are disposed of, so they stop building children
    // for a tree that is going away.
    for (const { controller } of startups) controller.abort();
    const activations = [...trees.resident.values()].filter(({ root }) => isMeant(root));
    try {
      await trees.disposeRoots(activations, subject);
    } finally {
      // Waits for the aborted startups even when a disposal fails, so none is still running when
      // the caller goes on.
      await Promise.all(startups.map(({ settled }) => settled));
    }
  }
}
