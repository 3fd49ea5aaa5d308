import type { Agent } from "@quorvane-ai/kiv-agent";
import type { MessageId } from "@quorvane-ai/kiv-brand";
import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import { markRemote, Remote, RemoteError, RendixRemoteService } from "@quorvane-ai/kiv-rendix-protocol";
import type { SessionId } from "@quorvane-ai/kiv-session";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, FiberState, Service } from "@quorvane-ai/trellon";
import { createLifecycleEmitter, type LifecycleEmitter } from "./activations/lifecycle.ts";
import type { AgentNames } from "./activations/trees.ts";
import type { PromptOptions } from "./delivery.ts";
import type { Descendant } from "./directory.ts";
import { SubagentError } from "./errors.ts";
import { type InterruptAuthority, SubagentManager } from "./manager.ts";
import {
  assertCapabilities,
  LOCAL_PROVIDERS,
  type StartRequest,
  type SubagentProvider,
  type SubagentRun,
} from "./provider.ts";
import { subagentCatalogEntries, subagentCatalogProjectionDefinition } from "./records/catalog.ts";
import { subagentIdentityProjectionDefinition } from "./records/descriptor.ts";
import { subagentTimingProjectionDefinition } from "./records/timing.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    subagents: SubagentRuntime;
  }
}

/** Lets agents hand work to children. An agent that a person started is the root of a tree of them, called "lead". */
export class SubagentRuntime extends RendixRemoteService {
  static readonly inject = ["sessionProjections", "sessions"];
  static readonly Config = Schema.object({
    maxActiveSubagents: Schema.natural()
      .default(8)
      .volatile()
      .description("How many children may be live at once, in all trees together."),
  }).default({});

  static {
    markRemote(SubagentRuntime, { interruptByUser: Remote() });
  }

  /** There while the agent registry is. */
  manager: SubagentManager | undefined;
  /** Where the service itself stands, whoever calls it. */
  private readonly home: Context;
  private readonly providers = new Map<string, SubagentProvider>();
  private readonly emitLifecycle: LifecycleEmitter;
  private readonly capacity: () => number;

  constructor(ctx: Context, { maxActiveSubagents }: Resolved<typeof SubagentRuntime.Config>) {
    super(ctx, "subagents");
    this.home = ctx;
    this.emitLifecycle = createLifecycleEmitter(ctx);
    this.capacity = () => maxActiveSubagents.get();
  }

  override async [Service.init](): Promise<void> {
    const { sessionProjections, fiber } = this.home;
    const catalogs = await sessionProjections.register(subagentCatalogProjectionDefinition);
    await sessionProjections.register(subagentTimingProjectionDefinition);
    const identities = await sessionProjections.register(subagentIdentityProjectionDefinition);
    if (fiber.state !== FiberState.loading && fiber.state !== FiberState.active) return;
    for (const provider of LOCAL_PROVIDERS) this.registerProvider(provider);
    this.home.inject(["agents"], (ctx) => {
      const manager = new SubagentManager(ctx, {
        identityOf: (session) => identities.stateOf(session).identity,
        catalogOf: (session) => subagentCatalogEntries(catalogs.stateOf(session)),
        emitLifecycle: this.emitLifecycle,
        maxActiveSubagents: this.capacity,
      });
      this.manager = manager;
      ctx.effect(
        () => () => {
          if (this.manager === manager) this.manager = undefined;
        },
        "subagents.binding()",
      );
    });
  }

  /** Offers a provider for as long as the calling plugin lives. Children that it has started outlive it. */
  registerProvider(provider: SubagentProvider): () => Promise<void> {
    const { name } = provider;
    if (!provider.start && !provider.prepareContinuable) {
      const message = `subagent provider "${name}" must implement start or prepareContinuable`;
      throw new SubagentError(message, "UNSUPPORTED_CAPABILITY");
    }
    return this.ctx.effect(() => {
      if (this.providers.has(name)) {
        throw new SubagentError(`a subagent provider named "${name}" is already registered`, "DUPLICATE_PROVIDER");
      }
      this.providers.set(name, provider);
      this.emitLifecycle("subagent/provider-added", provider);
      return () => {
        this.providers.delete(name);
        this.emitLifecycle("subagent/provider-removed", name);
      };
    }, "subagents.registerProvider()");
  }

  getProvider(name: string): SubagentProvider | undefined {
    return this.providers.get(name);
  }

  assertCapabilities(provider: SubagentProvider, request: Partial<StartRequest>): void {
    assertCapabilities(provider, request);
  }

  /** Answers as soon as the child has its task. A provider that can do both makes a local child. */
  async startActivation(request: StartRequest): Promise<SubagentRun> {
    const provider = this.getProvider(request.provider);
    if (provider === undefined) {
      throw new SubagentError(`no subagent provider named "${request.provider}" is registered`, "PROVIDER_NOT_FOUND");
    }
    this.assertCapabilities(provider, request);
    return this.bound().start(request, provider);
  }

  /** A member that isn't live is restored from its log. */
  sendMessage(
    sender: Agent,
    targetId: SessionId,
    content: readonly ContentBlock[],
    options: { readonly signal: AbortSignal },
  ): Promise<MessageId> {
    return this.bound().sendMessage(sender, targetId, content, options);
  }

  /** A person's prompt for a child. The caller has authorised them for that session, and gets only remote errors. */
  async promptByUser(childId: SessionId, content: readonly ContentBlock[], options: PromptOptions): Promise<MessageId> {
    try {
      return await this.bound().deliverPrompt(childId, content, options);
    } catch (error) {
      return (await import("./prompt-rejection.ts")).rejectPrompt(error, childId, options.signal);
    }
  }

  /** Without a manager there is no child to interrupt. */
  interrupt(targetId: SessionId, authority: InterruptAuthority): void {
    this.manager?.interrupt(targetId, authority);
  }

  /** The answer says that the cancellation was admitted, not that the child has stopped. */
  interruptByUser(childId: SessionId): { readonly accepted: true } {
    if (typeof childId !== "string" || childId === "") {
      throw new RemoteError("gateway/bad-request", "subagent.interrupt: the child's session id must not be empty", {});
    }
    try {
      this.interrupt(childId, { kind: "user" });
    } catch (cause) {
      throw new RemoteError("gateway/internal", "subagent interrupt failed", {}, { cause });
    }
    return { accepted: true };
  }

  rootOf(agent: Agent): Agent {
    return this.bound().trees.rootOf(agent);
  }

  namesOf(agent: Agent): AgentNames {
    return this.bound().trees.namesOf(agent);
  }

  /** The member of the caller's tree that "lead", a path from the root or a session id stands for. */
  async resolveName(caller: Agent, name: string, signal?: AbortSignal): Promise<SessionId> {
    const root = this.rootOf(caller);
    return (await import("./directory.ts")).resolveName(this.home, root.id, name, signal);
  }

  /** All cataloged children below a session, live or not, each before its own. */
  async listDescendants(rootId: SessionId, signal?: AbortSignal): Promise<Descendant[]> {
    return (await import("./directory.ts")).listDescendants(this.home, rootId, signal);
  }

  /** "waiting": live, with nothing to do until a message comes. "stopped": not live. */
  statusOf(childId: SessionId): "working" | "waiting" | "stopped" {
    const activation = this.manager?.trees.resident.get(childId);
    if (activation === undefined) return "stopped";
    return activation.isWaiting ? "waiting" : "working";
  }

  /** Settles when no descendant of the agent works any more. False if none did. */
  async waitForTreeWork(agent: Agent): Promise<boolean> {
    return (await this.manager?.trees.waitForWork(agent)) ?? false;
  }

  private bound(): SubagentManager {
    if (this.manager !== undefined) return this.manager;
    throw new SubagentError("subagents require the agent registry", "CONTINUATION_UNAVAILABLE");
  }
}
