import { isPromiseLike } from "@quorvane-ai/kiv-util-values/guards";
import type { Context } from "./context.ts";
import type { FiberState } from "./fiber-state.ts";
import type { Fiber } from "./fiber.ts";
import { filterKey } from "./keys.ts";
import { addListener, type Listener, runChain } from "./listeners.ts";
import type { ContextTree } from "./tree.ts";

export type DispatchMode = "emit" | "parallel" | "serial" | "bail" | "waterfall";

export interface ListenerOptions {
  /** Before the listeners that are registered already. */
  readonly prepend?: boolean | undefined;
  /** Also for events whose target would leave out this context. */
  readonly global?: boolean | undefined;
}

/** The signature of each event's listeners. The receiver is the event's target. Packages add theirs by merging. */
export interface Events {
  "internal/plugin"(fiber: Fiber): void;
  "internal/status"(fiber: Fiber, previous: FiberState): void;
  "internal/service"(this: Context, name: string, value: unknown): void;
  /** A listener that answers with a disposer has taken over the registration. */
  "internal/listener"(
    this: Context,
    name: keyof Events,
    listener: Listener,
    options: ListenerOptions,
  ): (() => Promise<void>) | undefined;
  "internal/update"(this: Fiber, config: unknown, next: () => unknown): unknown;
  "internal/config"(fiber: Fiber, next: () => unknown): unknown;
  /** Called before the listeners of any other event are resolved. By throwing, it keeps the event from all of them. */
  "internal/dispatch"(mode: DispatchMode, name: keyof Events, args: unknown[], target: object | undefined): void;
  "internal/get"(ctx: Context, name: string, error: Error, next: () => unknown): unknown;
}

type EventName = keyof Events;
type EventArgs<Name extends EventName> = Parameters<Events[Name]>;
type EventResult<Name extends EventName> = ReturnType<Events[Name]>;
/** Where nobody waits for an answer, a listener may return what it likes, a promise too. */
type ListenerOf<Name extends EventName> = (
  this: ThisParameterType<Events[Name]>,
  ...args: EventArgs<Name>
) => EventResult<Name> extends void | Promise<void> ? unknown : EventResult<Name>;
type TargetOf<Name extends EventName> =
  unknown extends ThisParameterType<Events[Name]> ? object : ThisParameterType<Events[Name]>;

/** The listeners that a dispatch reaches, and what they are called with. */
interface Resolved {
  readonly name: EventName;
  readonly target: object | undefined;
  readonly args: unknown[];
  readonly callbacks: Listener[];
}

/** The event hub of a context tree, as used through one context. Each listener leaves with the plugin that added it. */
export class EventsService {
  readonly ctx: Context;
  private readonly tree: ContextTree;

  constructor(ctx: Context, tree: ContextTree) {
    this.ctx = ctx;
    this.tree = tree;
  }

  on<Name extends EventName>(
    name: Name,
    listener: ListenerOf<Name>,
    options: boolean | ListenerOptions = {},
  ): () => Promise<void> {
    const { ctx } = this;
    const normalized = typeof options === "boolean" ? { prepend: options } : options;
    ctx.fiber.assertActive();
    const callback = ctx.reflect.bind(listener as Listener);
    const taken = this.bail(ctx, "internal/listener", name, callback, normalized);
    return taken ?? this.register(`ctx.on(${eventLabel(name)})`, name, callback, normalized);
  }

  /** Like `on`, for one call: the listener is gone before it runs. */
  once<Name extends EventName>(
    name: Name,
    listener: ListenerOf<Name>,
    options?: boolean | ListenerOptions,
  ): () => Promise<void> {
    const stop = this.on(
      name,
      function (this: unknown, ...args: unknown[]) {
        void stop();
        return Reflect.apply(listener as Listener, this, args);
      } as ListenerOf<Name>,
      options,
    );
    return stop;
  }

  /** Calls the listeners in order. One that throws stops the dispatch; one that fails later is only logged. */
  emit<Name extends EventName>(name: Name, ...args: EventArgs<Name>): void;
  emit<Name extends EventName>(target: TargetOf<Name>, name: Name, ...args: EventArgs<Name>): void;
  emit(...input: unknown[]): void {
    const { target, args, callbacks } = this.resolve("emit", input);
    for (const callback of callbacks) this.watch(Reflect.apply(callback, target, args));
  }

  /** Starts all listeners at once and waits for all. Fails with every failure when there are any. */
  parallel<Name extends EventName>(name: Name, ...args: EventArgs<Name>): Promise<void>;
  parallel<Name extends EventName>(target: TargetOf<Name>, name: Name, ...args: EventArgs<Name>): Promise<void>;
  async parallel(...input: unknown[]): Promise<void> {
    const { name, target, args, callbacks } = this.resolve("parallel", input);
    const outcomes = await Promise.allSettled(callbacks.map(async (callback) => Reflect.apply(callback, target, args)));
    const reasons = outcomes.flatMap((outcome) => (outcome.status === "rejected" ? [outcome.reason as unknown] : []));
    if (reasons.length === 0) return;
    throw new AggregateError(reasons, `${reasons.length} listener(s) of ${eventLabel(name)} failed`);
  }

  /** Calls the listeners one after another, each after the one before is done. The first failure ends it. */
  serial<Name extends EventName>(name: Name, ...args: EventArgs<Name>): Promise<void>;
  serial<Name extends EventName>(target: TargetOf<Name>, name: Name, ...args: EventArgs<Name>): Promise<void>;
  async serial(...input: unknown[]): Promise<void> {
    const { target, args, callbacks } = this.resolve("serial", input);
    for (const callback of callbacks) await Reflect.apply(callback, target, args);
  }

  /** Calls the listeners in order until one answers with something. */
  bail<Name extends EventName>(name: Name, ...args: EventArgs<Name>): EventResult<Name> | undefined;
  bail<Name extends EventName>(
    target: TargetOf<Name>,
    name: Name,
    ...args: EventArgs<Name>
  ): EventResult<Name> | undefined;
  bail(...input: unknown[]): unknown {
    const { target, args, callbacks } = this.resolve("bail", input);
    for (const callback of callbacks) {
      const result = Reflect.apply(callback, target, args);
      if (result !== undefined && result !== null) return result;
    }
    return undefined;
  }

  /**
   * Chains the listeners around the last argument, the inner step: each gets the arguments and a `next` that runs the
   * rest of the chain. The answer is the first listener's.
   */
  waterfall<Name extends EventName>(name: Name, ...args: EventArgs<Name>): EventResult<Name>;
  waterfall<Name extends EventName>(target: TargetOf<Name>, name: Name, ...args: EventArgs<Name>): EventResult<Name>;
  waterfall(...input: unknown[]): unknown {
    const { target, args, callbacks } = this.resolve("waterfall", input);
    const inner = args.pop() as () => unknown;
    return runChain(callbacks, target, args, inner);
  }

  /**
   * Resolves the listeners of a dispatch for the caller to call, and leaves in `input` only what they are called with.
   * They are bound to the event's target.
   */
  dispatch(mode: DispatchMode, input: unknown[]): Listener[] {
    const { target, args, callbacks } = this.resolve(mode, input);
    input.splice(0, input.length, ...args);
    return target ? callbacks.map((callback) => callback.bind(target)) : callbacks;
  }

  /** Calls every listener, whatever the others do. Failures, also later ones, are only logged. */
  announce<Name extends EventName>(name: Name, ...args: EventArgs<Name>): void;
  announce<Name extends EventName>(target: TargetOf<Name>, name: Name, ...args: EventArgs<Name>): void;
  announce(...input: unknown[]): void {
    this.contain(() => {
      const { target, args, callbacks } = this.resolve("emit", input);
      for (const callback of callbacks) this.contain(() => Reflect.apply(callback, target, args));
    });
  }

  /** The step behind `on`: puts the listener on the event's list, as an effect of this context's plugin. */
  register(label: string, name: EventName, callback: Listener, options: ListenerOptions): () => Promise<void> {
    return this.ctx.effect(() => {
      addListener(this.tree, name, { ctx: this.ctx, callback, global: options.global === true }, options.prepend);
      return () => this.unregister(name, callback);
    }, label);
  }

  unregister(name: EventName, callback: Listener): boolean {
    const records = this.tree.listeners.get(name) ?? [];
    const remaining = records.filter((record) => record.callback !== callback);
    if (remaining.length > 0) this.tree.listeners.set(name, remaining);
    else this.tree.listeners.delete(name);
    return remaining.length < records.length;
  }

  private resolve(mode: DispatchMode, input: unknown[]): Resolved {
    const target = typeof input[0] === "object" || typeof input[0] === "function" ? (input[0] as object) : undefined;
    const name = input[target ? 1 : 0] as EventName;
    const args = input.slice(target ? 2 : 1);
    const { listeners } = this.tree;
    if (listeners.has("internal/dispatch") && !isInternal(name)) {
      this.emit("internal/dispatch", mode, name, args, target);
    }
    const filter = target && (target as { [filterKey]?: (ctx: Context) => boolean })[filterKey];
    const callbacks: Listener[] = [];
    for (const { ctx, callback, global } of listeners.get(name) ?? []) {
      if (global || !filter || filter.call(target, ctx)) callbacks.push(callback);
    }
    return { name, target, args, callbacks };
  }

  private contain(action: () => unknown): void {
    try {
      this.watch(action());
    } catch (error) {
      this.ctx.logger.error(error);
    }
  }

  /** Logs the failure of a listener that nobody waits for. Unhandled, it would end the process. */
  private watch(result: unknown): void {
    if (isPromiseLike(result)) result.then(undefined, (error: unknown) => this.ctx.logger.error(error));
  }
}

function isInternal(name: PropertyKey): boolean {
  return typeof name === "string" && name.startsWith("internal/");
}

function eventLabel(name: PropertyKey): string {
  return typeof name === "symbol" ? (name.description ?? "") : JSON.stringify(name);
}
