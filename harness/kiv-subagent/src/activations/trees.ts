import type { Agent } from "@quorvane-ai/kiv-agent";
import { errorChain } from "@quorvane-ai/kiv-llm";
import type { Session, SessionId } from "@quorvane-ai/kiv-session";
import { type Context, FiberState } from "@quorvane-ai/trellon";
import { SubagentError } from "../errors.ts";
import type { CatalogEntry } from "../records/catalog.ts";
import type { SubagentIdentity } from "../records/descriptor.ts";
import type { Activation } from "./activation.ts";
import type { LifecycleEmitter } from "./lifecycle.ts";
import { ActivationPool, ChildLock } from "./limits.ts";

export const ROOT_NAME = "lead";

export interface TreeHooks {
  readonly identityOf: (session: Session) => SubagentIdentity | undefined;
  readonly catalogOf: (session: Session) => readonly CatalogEntry[];
  readonly emitLifecycle: LifecycleEmitter;
  readonly maxActiveSubagents: () => number;
}

/** The addresses of an agent and, unless it is a root, of its creator. */
export interface AgentNames {
  readonly self: string;
  readonly parent?: string;
}

/** A start or a restoration in flight. */
interface Materialization {
  readonly root: Agent;
  readonly settled: Promise<void>;
  readonly controller: AbortController;
}

/** Who is live in which tree, and which trees still admit work. */
export class Trees {
  readonly ctx: Context;
  /** The children's agents belong to it. */
  readonly ownerCtx: Context;
  readonly hooks: TreeHooks;
  readonly resident = new Map<SessionId, Activation>();
  readonly materializations = new Set<Materialization>();
  readonly closingRoots = new Set<Agent>();
  /** The names of children that are starting, each as "<parent id>/<name>". Afterwards the catalog holds them. */
  readonly reservedNames = new Set<string>();
  readonly lock = new ChildLock();
  isClosed = false;
  private readonly pool = new ActivationPool();
  private change = Promise.withResolvers<void>();

  constructor(ctx: Context, ownerCtx: Context, hooks: TreeHooks) {
    this.ctx = ctx;
    this.ownerCtx = ownerCtx;
    this.hooks = hooks;
  }

  isLive(agent: Agent): boolean {
    return this.ctx.get("agents")?.get(agent.id) === agent;
  }

  activationOf(agent: Agent): Activation | undefined {
    const activation = this.resident.get(agent.id);
    return activation?.agent === agent ? activation : undefined;
  }

  isDelegated({ id, session }: Agent): boolean {
    if (session.header.origin === "subagent" || this.resident.has(id)) return true;
    const identity = this.hooks.identityOf(session);
    return identity !== undefined && session.isOwnSeq(identity.seq);
  }

  rootOf(agent: Agent): Agent {
    if (!this.isLive(agent)) {
      throw new SubagentError("subagent tree access requires the exact live caller", "UNAUTHORIZED");
    }
    const root = this.activationOf(agent)?.root;
    if (root !== undefined && this.isLive(root)) return root;
    if (this.isDelegated(agent)) throw new SubagentError("agent has no active runtime owner", "UNAUTHORIZED");
    return agent;
  }

  namesOf(agent: Agent): AgentNames {
    this.rootOf(agent);
    const activation = this.activationOf(agent);
    return activation ? { self: activation.address, parent: activation.creatorAddress } : { self: ROOT_NAME };
  }

  isDraining(root: Agent): boolean {
    return this.isShuttingDown() || this.closingRoots.has(root);
  }

  assertAdmitting(agent: Agent): void {
    if (this.isShuttingDown()) {
      throw new SubagentError("subagents are draining; the operation was not admitted", "DRAINING");
    }
    const root = this.rootOf(agent);
    if (this.closingRoots.has(root)) {
      throw new SubagentError(`subagent tree "${root.id}" is draining; the operation was not admitted`, "DRAINING");
    }
    this.activationOf(agent)?.assertOpen();
  }

  reserveSlot(): () => void {
    return this.pool.reserve(this.hooks.maxActiveSubagents());
  }

  /** Runs a start so that a drain can abort it and wait for it. */
  async trackStartup<Result>(
    root: Agent,
    signal: AbortSignal,
    start: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    this.assertAdmitting(root);
    signal.throwIfAborted();
    const { promise: settled, resolve } = Promise.withResolvers<void>();
    const startup = { root, settled, controller: new AbortController() };
    const tracked = AbortSignal.any([signal, startup.controller.signal]);
    this.materializations.add(startup);
    try {
      return await start(tracked);
    } catch (error) {
      // A start that a drain cut off says so, and not only that it was aborted.
      if (tracked.aborted) this.assertAdmitting(root);
      throw error;
    } finally {
      this.materializations.delete(startup);
      resolve();
      this.announceChange();
    }
  }

  descendantsOf(id: SessionId): Activation[] {
    return [...this.resident.values()].filter(({ ancestors }) => ancestors.includes(id));
  }

  /** A child that waits for a message is no work: nobody may ever send one. */
  hasWork(agent: Agent): boolean {
    const isStarting = this.materializations.values().some(({ root }) => root === agent);
    return isStarting || this.descendantsOf(agent.id).some(({ isWaiting }) => !isWaiting);
  }

  async waitForWork(agent: Agent): Promise<boolean> {
    const hadWork = this.hasWork(agent);
    while (this.hasWork(agent)) await this.change.promise;
    return hadWork;
  }

  /** Has those look again who wait for work to end. */
  announceChange(): void {
    this.change.resolve();
    this.change = Promise.withResolvers();
  }

  async disposeRoots(activations: readonly Activation[], subject: string): Promise<void> {
    const outcomes = await Promise.allSettled(activations.map((activation) => activation.dispose()));
    const failures = outcomes.flatMap((outcome) => (outcome.status === "rejected" ? errorChain(outcome.reason) : []));
    if (failures.length === 0) return;
    const message = `subagent teardown failed for ${failures.length} ${subject}: ${failures.join("; ")}`;
    throw new SubagentError(message, "ACTIVATION_TEARDOWN_FAILED");
  }

  warn(message: string): void {
    this.ctx.logger.warn("%s", message);
  }

  /** When the whole harness ends, children may be stopped before the manager's turn has come. */
  private isShuttingDown(): boolean {
    return this.isClosed || this.ctx.root.fiber.state === FiberState.unloading;
  }
}
