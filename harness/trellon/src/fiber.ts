import { inspect } from "node:util";
import type { Context } from "./context.ts";
import { DisposableList } from "./disposable-list.ts";
import { runEffect, type Disposer, type EffectResult } from "./effect-result.ts";
import { runDisposer, startEffect, type EffectOwner } from "./effect.ts";
import { registrationTrace, type RegistrationTrace } from "./failure-trace.ts";
import { FiberState, fiberStateName } from "./fiber-state.ts";
import { definitionSiteKey, initKey } from "./keys.ts";
import { applyPlugin, type Runtime } from "./plugin.ts";
import type { ServiceRecord } from "./service-store.ts";
import { TrellonError } from "./trellon-error.ts";

/** Called with the fiber as receiver. A hook that doesn't call `next` keeps the change to itself. */
export type UpdateHook = (this: Fiber, config: unknown, next: () => unknown) => unknown;

/** How a plugin was applied. The root fiber has none. */
export interface Application {
  readonly runtime: Runtime;
  readonly inject: ReadonlyMap<string, unknown>;
  readonly config: unknown;
  /** Takes the disposed fiber off every list it is on. */
  retire(fiber: Fiber): void;
}

type TransitionStep = typeof FiberState.loading | typeof FiberState.unloading;

const INACTIVE = 0;
let lastEpoch = INACTIVE;
let lastUid = 0;

/**
 * One live application of a plugin. It runs while every service it injects is available, and everything registered
 * through its context is undone when it stops.
 *
 * The epoch says whether it should run, and changes when it should start anew. A transition (loads and unloads) brings
 * the fiber there; it looks at the epoch again at each end, so changes made meanwhile never start a second transition.
 */
export class Fiber {
  /** Null once the fiber is disposed. */
  uid: number | null;
  readonly ctx: Context;
  /** The context through which the plugin was applied. The root fiber's is its own. */
  readonly parent: Context;
  /** Absent for the root fiber alone. */
  readonly runtime: Runtime | undefined;
  readonly inject: ReadonlyMap<string, unknown>;
  /** What the log calls it. */
  label: string;
  state: FiberState;
  /** The config that the running plugin received. */
  effectiveConfig: unknown;
  /** The services it provides. */
  readonly provisions = new Set<ServiceRecord>();
  readonly updateHooks = new DisposableList<UpdateHook>();

  private readonly application: Application | undefined;
  private readonly trace: RegistrationTrace;
  private config: unknown;
  private epoch: number;
  private transition: Promise<void> | undefined;
  private activationError: { readonly reason: unknown } | undefined;
  private ending = false;
  private disposal: Promise<void> | undefined;
  private readonly disposers = new DisposableList<Disposer>();
  /** The services that the injected names stand for now, and those that the running plugin was started with. */
  private resolved: ReadonlyMap<string, ServiceRecord> = new Map();
  private committed: ReadonlyMap<string, ServiceRecord> = new Map();
  /** Plugins that were applied through this one while it didn't run. They start when it does. */
  private readonly heldBack = new Set<Fiber>();
  /** Start hooks and asynchronous effects that aren't done yet. The fiber isn't active before they are. */
  private readonly setups = new Set<Promise<void>>();
  private setupError: { readonly reason: unknown } | undefined;

  constructor(parent: Context, application?: Application) {
    lastUid += 1;
    this.uid = lastUid;
    this.parent = parent;
    this.application = application;
    this.runtime = application?.runtime;
    this.inject = application?.inject ?? new Map();
    this.config = application?.config;
    this.label = `plugin ${this.runtime?.name}`;
    this.trace = registrationTrace(this.label);
    this.state = application ? FiberState.pending : FiberState.active;
    this.epoch = application ? INACTIVE : nextEpoch();
    this.ctx = application ? parent.extend({ fiber: this, [definitionSiteKey]: undefined }) : parent;
  }

  /** Settles when the fiber is at rest, active or waiting for services. Fails when the plugin couldn't start. */
  async await(): Promise<void> {
    while (this.transition || this.setups.size > 0) await (this.transition ?? Promise.all(this.setups));
    if (this.activationError) throw this.activationError.reason;
  }

  // oxlint-disable-next-line unicorn/no-thenable -- `await ctx.plugin(…)` is how a plugin's start is waited for.
  then<Result = void, Failure = never>(
    onSettled?: (() => Result | PromiseLike<Result>) | null,
    onFailure?: ((reason: unknown) => Failure | PromiseLike<Failure>) | null,
  ): Promise<Result | Failure> {
    return this.await().then(onSettled, onFailure);
  }

  [inspect.custom](): string {
    return `Fiber of ${this.runtime?.name ?? "the root"} (${fiberStateName(this.state)})`;
  }

  assertActive(): void {
    if (this.uid === null) throw new TrellonError("INACTIVE_EFFECT");
  }

  /** Runs the body now. What it sets up is undone by the returned disposer, at the latest when the fiber unloads. */
  effect(body: () => EffectResult, label = "effect"): () => Promise<void> {
    this.assertActive();
    const effect = startEffect(body, this.owner(registrationTrace(label)));
    const remove = this.disposers.push(effect.dispose);
    if (effect.setup) this.track(effect.setup);
    // It stays on the list until it is undone, so that an unload that begins meanwhile waits for it.
    return () => effect.dispose().finally(remove);
  }

  /** Adds a disposer without a body: it runs when the fiber unloads, unless it is removed before. */
  collect(disposer: Disposer): () => boolean {
    this.assertActive();
    return this.disposers.push(disposer);
  }

  /** Runs the start hook of something that is being constructed, once its constructor is through. */
  initialize(instance: object & { [initKey]?: () => EffectResult }): void {
    if (!(initKey in instance)) return;
    const owner = this.owner(this.trace);
    const earlier = [...this.setups];
    const start = async (): Promise<void> => {
      await Promise.all(earlier);
      if (owner.isCurrent()) await this.runMain(() => instance[initKey]?.(), owner);
    };
    this.track(start());
  }

  /** Gives the plugin a new config: its update hooks may take it over, else the plugin restarts with it. */
  async update(config: unknown): Promise<void> {
    this.config = config;
    await this.ctx.waterfall(this, "internal/update", config, () => this.restart());
  }

  async restart(): Promise<void> {
    if (this.epoch !== INACTIVE) this.moveTo(nextEpoch());
    await this.await();
  }

  /** Looks again at the services it injects, and starts, stops or restarts accordingly. */
  refresh(): void {
    if (this.ending) return;
    const resolved = new Map<string, ServiceRecord>();
    for (const name of this.inject.keys()) {
      const record = this.ctx.reflect.resolveInjection(name);
      if (record) resolved.set(name, record);
    }
    this.resolved = resolved;
    const { fiber: owner } = this.parent;
    if (resolved.size < this.inject.size) this.moveTo(INACTIVE);
    else if (this.epoch !== INACTIVE && this.isCommittedToResolved()) return;
    // Were it to provide what its owner waits for, neither could be torn down before the other.
    else if (!isRunning(owner)) owner.heldBack.add(this);
    else this.moveTo(nextEpoch());
  }

  /** Unloads the fiber for good, after everything that depends on its services. */
  dispose(): Promise<void> {
    return (this.disposal ??= this.end());
  }

  /** Whether the running plugin was started with this service. */
  uses(record: ServiceRecord): boolean {
    return this.committed.get(record.name) === record;
  }

  private async end(): Promise<void> {
    this.ending = true;
    this.moveTo(INACTIVE);
    if (!this.transition) this.begin(FiberState.unloading);
    await this.transition;
  }

  private moveTo(epoch: number): void {
    if (epoch === this.epoch || this.activationError) return;
    const wasInactive = this.epoch === INACTIVE;
    this.epoch = epoch;
    if (!this.transition) this.begin(wasInactive ? FiberState.loading : FiberState.unloading);
  }

  private begin(step: TransitionStep): void {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.transition = promise;
    void this.run(step).then(resolve);
  }

  private async run(step: TransitionStep): Promise<void> {
    for (let next: TransitionStep | undefined = step; next;) {
      const { epoch } = this;
      this.enter(next);
      if (next === FiberState.loading) {
        await this.load(epoch);
        next = this.epoch === epoch ? undefined : FiberState.unloading;
      } else {
        await this.unload();
        // What was registered at the last moment has to go as well, also before a new start.
        if (this.disposers.length > 0) continue;
        next = this.epoch === INACTIVE ? undefined : FiberState.loading;
      }
    }
    this.transition = undefined;
    if (this.ending) this.leave();
    else if (this.activationError) this.enter(FiberState.failed);
    else this.enter(this.epoch === INACTIVE ? FiberState.pending : FiberState.active);
  }

  private async load(epoch: number): Promise<void> {
    this.committed = this.resolved;
    for (const record of this.committed.values()) record.dependents.add(this);
    this.setupError = undefined;
    await Promise.resolve();
    if (this.epoch !== epoch) return;
    try {
      await this.activate();
    } catch (reason) {
      this.ctx.logger.error("%s could not be started:", this.label, reason);
      if (this.epoch !== epoch) return;
      this.activationError = { reason };
      this.epoch = INACTIVE;
    }
  }

  private async activate(): Promise<void> {
    const { ctx, runtime } = this;
    if (!runtime) return;
    this.effectiveConfig = ctx.waterfall("internal/config", this, () => this.config);
    await this.runMain(() => applyPlugin(runtime.plugin, ctx, this.effectiveConfig), this.owner(this.trace));
    while (this.setups.size > 0) await Promise.all(this.setups);
    if (this.setupError) throw this.setupError.reason;
  }

  private async unload(): Promise<void> {
    for (const record of this.provisions) await record.unused();
    const owner = this.owner(this.trace);
    // A disposer may register something again, and a start hook may still hand over what it set up.
    while (this.disposers.length > 0 || this.setups.size > 0) {
      const disposals = this.disposers.clear().map(async (disposer) => {
        await Promise.resolve();
        await runDisposer(disposer, owner);
      });
      await Promise.all([...disposals, ...this.setups]);
    }
    for (const record of this.committed.values()) record.release(this);
    this.committed = new Map();
  }

  private leave(): void {
    this.uid = null;
    this.parent.fiber.heldBack.delete(this);
    this.application?.retire(this);
    this.enter(FiberState.disposed);
    if (this.runtime) emitPluginDisposed(this.parent, this);
  }

  private enter(state: FiberState): void {
    const previous = this.state;
    if (state === previous) return;
    this.state = state;
    if (state === FiberState.loading) this.releaseHeldBack();
    this.ctx.events.announce("internal/status", this, previous);
    if (previous !== FiberState.active && state !== FiberState.active) return;
    for (const record of this.provisions) record.ctx.reflect.notify([record.name]);
  }

  private releaseHeldBack(): void {
    const fibers = [...this.heldBack];
    this.heldBack.clear();
    for (const fiber of fibers) fiber.refresh();
  }

  private isCommittedToResolved(): boolean {
    return [...this.resolved.values()].every((record) => this.uses(record));
  }

  /** What the body hands over belongs to the fiber itself, in line with the effects registered meanwhile. */
  private runMain(body: () => EffectResult, owner: EffectOwner): Promise<void> | undefined {
    return runEffect(body, { ...owner, collect: (disposer) => this.disposers.push(disposer) });
  }

  private owner(trace: RegistrationTrace): EffectOwner {
    const { epoch } = this;
    return { trace, isCurrent: () => this.epoch === epoch, report: (error) => this.report(error) };
  }

  private report(error: unknown): void {
    this.ctx.logger.error("%s:", this.label, error);
  }

  private track(work: Promise<void>): void {
    const setup = work
      .catch((reason: unknown) => {
        if (this.state === FiberState.loading && !this.setupError) this.setupError = { reason };
        else this.report(reason);
      })
      .finally(() => this.setups.delete(setup));
    this.setups.add(setup);
  }
}

/** Notifies observers that a plugin was disposed. One that throws doesn't stop the others. */
export function emitPluginDisposed(context: Context, fiber: Fiber): void {
  context.events.announce("internal/plugin", fiber);
}

function isRunning({ state }: Fiber): boolean {
  return state === FiberState.loading || state === FiberState.active;
}

function nextEpoch(): number {
  lastEpoch += 1;
  return lastEpoch;
}
