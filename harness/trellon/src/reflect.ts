import type { Context } from "./context.ts";
import type { Disposer } from "./effect-result.ts";
import { withoutFrameworkFrames } from "./failure-trace.ts";
import { FiberState } from "./fiber-state.ts";
import type { Fiber } from "./fiber.ts";
import { definitionSiteKey, filterKey, isolateKey } from "./keys.ts";
import { ServiceRecord, type ProvideOptions, type ServiceStore } from "./service-store.ts";
import type { ContextTree } from "./tree.ts";
import { Views } from "./view.ts";

export interface AccessorOptions {
  get(this: Context): unknown;
  set?(this: Context, value: unknown): void;
}

/** What a property name stands for on the contexts of a tree. */
export type Declaration = { readonly type: "service" } | ({ readonly type: "accessor" } & AccessorOptions);

/** Whether a change of the named service concerns a context. */
export type NotifyFilter = (ctx: Context, name: string) => boolean;

/** A change of services, seen from one context. */
export interface ServiceChange {
  readonly ctx: Context;
  readonly names: readonly string[];
  readonly filter: NotifyFilter;
}

/** The services and properties of a context tree, as seen from one context. */
export class ReflectService {
  readonly ctx: Context;
  private readonly tree: ContextTree;
  private readonly views: Views;

  constructor(ctx: Context, tree: ContextTree) {
    this.ctx = ctx;
    this.tree = tree;
    this.views = new Views(ctx);
  }

  /** Every service of the tree, under whatever isolation key. */
  get store(): ServiceStore {
    return this.tree.services;
  }

  get props(): ReadonlyMap<string, Declaration> {
    const props = new Map<string, Declaration>();
    for (const { name } of this.tree.services.values()) props.set(name, { type: "service" });
    for (const [name, accessor] of this.tree.accessors) props.set(name, { type: "accessor", ...accessor });
    return props;
  }

  /** The service of that name, or nothing when there is none. Needs no injection. */
  get<Name extends keyof Context & string>(name: Name): Context[Name] | undefined;
  get(name: string): unknown;
  get(name: string): unknown {
    const site = this.ctx[definitionSiteKey] ?? this.ctx;
    const record = this.tree.services.find(name, site[isolateKey].get(name));
    if (!record) return undefined;
    return isResolvable(record) || isHeldByLineage(record, site.fiber) ? this.views.of(record.value) : undefined;
  }

  /** Replaces the value of a service that this plugin provides. */
  set(name: string, value: unknown): true {
    const record = this.tree.services.find(name, this.ctx[isolateKey].get(name));
    if (!record) throw new Error(`cannot set property "${name}" without provide`);
    if (record.ctx.fiber !== this.ctx.fiber) throw new Error(`cannot set property "${name}" in multiple fibers`);
    record.value = value;
    this.notify([name]);
    return true;
  }

  provide(name: string, value?: unknown, options: ProvideOptions = {}): () => Promise<void> {
    const { ctx, tree } = this;
    return ctx.effect(
      () => {
        if (tree.accessors.has(name)) throw new Error(`property "${name}" is already declared as accessor`);
        const record = new ServiceRecord(ctx, name, value, options);
        if (tree.services.find(name, record.key)) throw new Error(`service "${name}" is already registered`);
        tree.services.add(record);
        ctx.fiber.provisions.add(record);
        if (ctx.fiber.state === FiberState.active) this.notify([name]);
        return () => this.withdraw(record);
      },
      `ctx.provide(${JSON.stringify(name)})`,
    );
  }

  /** Declares a computed property of every context in the tree. */
  accessor(name: string, options: AccessorOptions): () => Promise<void> {
    return this.ctx.effect(() => this.declareAccessor(name, options), `ctx.accessor(${JSON.stringify(name)})`);
  }

  /** Makes members of a service reachable as properties of the context, under their own or other names. */
  mixin(source: string, keys: readonly string[] | Readonly<Record<string, string>>): () => Promise<void> {
    const names = Array.isArray(keys) ? keys.map((key: string) => [key, key] as const) : Object.entries(keys);
    const declare = this.declareAccessor.bind(this);
    return this.ctx.effect(
      function* () {
        for (const [member, name] of names) yield declare(name, forwardTo(source, member));
      },
      `ctx.mixin(${JSON.stringify(source)})`,
    );
  }

  /** Tells the plugins that inject the named services, and then the listeners, that these have changed. */
  notify(names: readonly string[], filter: NotifyFilter = this.isSameService.bind(this)): void {
    const { changes } = this.tree;
    changes.push({ ctx: this.ctx, names, filter });
    // One change brings on the next, through chains of any length: they are taken in turn, not inside each other.
    if (changes.length > 1) return;
    try {
      for (const change of changes) this.announceChange(change);
    } finally {
      changes.length = 0;
    }
  }

  /** A function that sees the services among its receiver and arguments as this context does. */
  bind<Callback extends (...args: never[]) => unknown>(callback: Callback): Callback {
    const { views } = this;
    function bound(this: unknown, ...args: never[]): unknown {
      const traced = args.map((arg) => views.of(arg));
      if (new.target) return Reflect.construct(callback, traced, new.target === bound ? callback : new.target);
      return Reflect.apply(callback, views.of(this), traced);
    }
    return bound as unknown as Callback;
  }

  trace<T>(value: T): T {
    return this.views.of(value);
  }

  /** The value of a context property that isn't a member of the context itself. */
  readProperty(name: string): unknown {
    const accessor = this.tree.accessors.get(name);
    if (accessor) return accessor.get.call(this.ctx);
    const site = this.ctx[definitionSiteKey] ?? this.ctx;
    if (!site.fiber.runtime) return this.get(name);
    if (!this.tree.listeners.has("internal/get")) return this.readInjected(site, name);
    const error = lookupFailure(notInjected(name));
    return this.ctx.waterfall("internal/get", this.ctx, name, error, () => this.readInjected(site, name, error));
  }

  writeProperty(name: string, value: unknown): boolean {
    const accessor = this.tree.accessors.get(name);
    if (!accessor) return this.set(name, value);
    accessor.set?.call(this.ctx, value);
    return accessor.set !== undefined;
  }

  /** The service that an injected name stands for, if it can be used now. */
  resolveInjection(name: string): ServiceRecord | undefined {
    const record = this.tree.services.find(name, this.ctx[isolateKey].get(name));
    if (!record || !isResolvable(record)) return undefined;
    const { accepts } = record.options;
    if (!accepts) return record;
    try {
      return accepts(this.views.of(record.value), this.ctx) ? record : undefined;
    } catch (error) {
      record.ctx.logger.error(error);
      return undefined;
    }
  }

  /** Finds what the plugin, or one it was applied by, provides or was started with, as far as the isolation reaches. */
  private readInjected(site: Context, name: string, prepared?: Error): unknown {
    const key = site[isolateKey].get(name);
    const record = this.tree.services.find(name, key);
    for (let { fiber } = site; ; fiber = fiber.parent.fiber) {
      if (record && isHeldBy(record, fiber)) return this.views.of(record.value);
      if (fiber.inject.has(name) && fiber.ctx[isolateKey].get(name) === key) {
        throw lookupFailure(`cannot get required service "${name}" in inactive context`, prepared);
      }
      if (!fiber.runtime || fiber.parent[isolateKey].get(name) !== key) {
        throw lookupFailure(notInjected(name), prepared);
      }
    }
  }

  private announceChange({ ctx, names, filter }: ServiceChange): void {
    const affected = new Set<Fiber>();
    for (const name of names) {
      for (const fiber of this.tree.services.consumersOf(name)) if (filter(fiber.ctx, name)) affected.add(fiber);
    }
    for (const fiber of affected) fiber.refresh();
    if (!this.tree.listeners.has("internal/service")) return;
    for (const name of names) {
      const target = ctx.extend({ [filterKey]: (listener: Context) => filter(listener, name) });
      ctx.events.announce(target, "internal/service", name, ctx.get(name));
    }
  }

  private declareAccessor(name: string, options: AccessorOptions): Disposer {
    const { accessors, services } = this.tree;
    const declared = accessors.has(name) ? "accessor" : services.has(name) ? "service" : undefined;
    if (declared) throw new Error(`property "${name}" is already declared as ${declared}`);
    accessors.set(name, options);
    return () => accessors.delete(name);
  }

  private async withdraw(record: ServiceRecord): Promise<void> {
    const { fiber } = record.ctx;
    record.withdrawn = true;
    if (fiber.state === FiberState.active) this.notify([record.name]);
    await record.unused();
    this.tree.services.remove(record);
    fiber.provisions.delete(record);
  }

  private isSameService(ctx: Context, name: string): boolean {
    return ctx[isolateKey].get(name) === this.ctx[isolateKey].get(name);
  }
}

function isResolvable(record: ServiceRecord): boolean {
  return !record.withdrawn && record.ctx.fiber.state === FiberState.active;
}

/** Whether the fiber provides the service or was started with it. */
function isHeldBy(record: ServiceRecord, fiber: Fiber): boolean {
  return record.ctx.fiber === fiber || fiber.uses(record);
}

function isHeldByLineage(record: ServiceRecord, reader: Fiber): boolean {
  let fiber = reader;
  while (fiber.runtime && !isHeldBy(record, fiber)) fiber = fiber.parent.fiber;
  return isHeldBy(record, fiber);
}

function notInjected(name: string): string {
  return `cannot get property "${name}" without inject`;
}

/** Listeners of "internal/get" know a failed look-up by the error that they were given. */
function lookupFailure(message: string, error = new Error(message)): Error {
  error.message = message;
  return withoutFrameworkFrames(error);
}

function forwardTo(source: string, member: string): AccessorOptions {
  return {
    get() {
      const service = this.get(source) as object | undefined;
      const value: unknown = service && Reflect.get(service, member);
      return typeof value === "function" ? (value.bind(service) as unknown) : value;
    },
    set(value) {
      const service = this.get(source) as object | undefined;
      if (service) Reflect.set(service, member, value);
    },
  };
}
