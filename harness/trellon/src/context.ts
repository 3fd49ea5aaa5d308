import { inspect } from "node:util";
import type { EffectResult } from "./effect-result.ts";
import { EventsService } from "./events.ts";
import { Fiber } from "./fiber.ts";
import { installFrameworkListeners } from "./framework-listeners.ts";
import { Isolation } from "./isolation.ts";
import { definitionSiteKey, filterKey, isolateKey } from "./keys.ts";
import { createLogger, type Logger } from "./logger.ts";
import type { Runtime } from "./plugin.ts";
import { ReflectService } from "./reflect.ts";
import { Registry } from "./registry.ts";
import { ContextTree } from "./tree.ts";

const treeKey: unique symbol = Symbol("trellon.tree");
const originKey: unique symbol = Symbol("trellon.origin");
const hubsKey: unique symbol = Symbol("trellon.hubs");

/** The framework's own services, as used through one context. */
interface Hubs {
  readonly events: EventsService;
  readonly reflect: ReflectService;
  readonly registry: Registry;
}

/** Ends the prototype chain of every context, so that it is asked for the names that no context has itself. */
const services = new Proxy(
  {},
  {
    get(target, name, context: Context): unknown {
      if (typeof name === "symbol" || name in target || !context[treeKey]) return Reflect.get(target, name, context);
      // An asynchronous function may return a context, and a context may be looked at as JSON.
      if (name === "then" || name === "toJSON") return undefined;
      return context.reflect.readProperty(name);
    },
    set(target, name, value, context: Context): boolean {
      if (typeof name === "symbol") return Reflect.set(target, name, value, context);
      return context.reflect.writeProperty(name, value);
    },
  },
);

class ServiceProperties {}
Object.setPrototypeOf(ServiceProperties.prototype, services);

/**
 * The handle that a plugin receives. What is registered through it belongs to its fiber. Names that the context doesn't
 * have itself are services: packages add theirs to this interface by merging.
 */
export class Context extends ServiceProperties {
  static readonly filter: typeof filterKey = filterKey;
  static readonly isolate: typeof isolateKey = isolateKey;

  readonly fiber: Fiber;
  readonly root: Context;
  readonly [isolateKey]: Isolation;
  readonly [filterKey]: ((ctx: Context) => boolean) | undefined;
  readonly [definitionSiteKey]: Context | undefined;
  private readonly [treeKey]: ContextTree;
  private readonly [originKey]: Context | undefined;
  private [hubsKey]: Hubs | undefined;

  /** Begins a tree of its own. */
  constructor() {
    super();
    this.root = this;
    this[treeKey] = new ContextTree();
    this[isolateKey] = new Isolation();
    this.logger = createLogger();
    this.fiber = new Fiber(this);
    installFrameworkListeners(this, this[treeKey]);
  }

  static is(value: unknown): value is Context {
    return value instanceof Context;
  }

  /** The same context with other or further properties. */
  extend<Props extends object>(props: Props): this & Props {
    const members = Object.assign({}, this, { [originKey]: this, [hubsKey]: undefined }, props);
    const derived = Object.setPrototypeOf(members, Object.getPrototypeOf(this) as object) as this & Props;
    for (const name of ["baseUrl", "logger"]) if (name in props) hide(derived, name);
    return derived;
  }

  /** The same context with another service behind a name: a text is a label shared in the tree, a symbol the key itself. */
  isolate(name: string, label?: string | symbol): this {
    return this.extend({ [isolateKey]: this[isolateKey].rebind(name, label) });
  }

  /** The directory, as a file URL with a slash at its end, from which relative names of plugins and files resolve. */
  get baseUrl(): string | undefined {
    return inherited(this, "baseUrl") as string | undefined;
  }

  set baseUrl(url: string | undefined) {
    setHidden(this, "baseUrl", url);
  }

  get logger(): Logger {
    return inherited(this, "logger") as Logger;
  }

  set logger(logger: Logger) {
    setHidden(this, "logger", logger);
  }

  get events(): EventsService {
    return this.hubs().events;
  }

  get reflect(): ReflectService {
    return this.hubs().reflect;
  }

  get registry(): Registry {
    return this.hubs().registry;
  }

  get runtime(): Runtime | undefined {
    return this.fiber.runtime;
  }

  get effect(): (body: () => EffectResult, label?: string) => () => Promise<void> {
    return this.fiber.effect.bind(this.fiber);
  }

  get on(): EventsService["on"] {
    return this.events.on.bind(this.events);
  }

  get once(): EventsService["once"] {
    return this.events.once.bind(this.events);
  }

  get emit(): EventsService["emit"] {
    return this.events.emit.bind(this.events);
  }

  get parallel(): EventsService["parallel"] {
    return this.events.parallel.bind(this.events);
  }

  get serial(): EventsService["serial"] {
    return this.events.serial.bind(this.events);
  }

  get bail(): EventsService["bail"] {
    return this.events.bail.bind(this.events);
  }

  get waterfall(): EventsService["waterfall"] {
    return this.events.waterfall.bind(this.events);
  }

  get plugin(): Registry["plugin"] {
    return this.registry.plugin.bind(this.registry);
  }

  get inject(): Registry["inject"] {
    return this.registry.inject.bind(this.registry);
  }

  get get(): ReflectService["get"] {
    return this.reflect.get.bind(this.reflect);
  }

  get set(): ReflectService["set"] {
    return this.reflect.set.bind(this.reflect);
  }

  get provide(): ReflectService["provide"] {
    return this.reflect.provide.bind(this.reflect);
  }

  get accessor(): ReflectService["accessor"] {
    return this.reflect.accessor.bind(this.reflect);
  }

  get mixin(): ReflectService["mixin"] {
    return this.reflect.mixin.bind(this.reflect);
  }

  /** Keeps log lines short, and free of the settings that a context leads to. */
  [inspect.custom](): string {
    return `Context of ${this.fiber.runtime?.name ?? "the root"}`;
  }

  private hubs(): Hubs {
    const tree = this[treeKey];
    return (this[hubsKey] ??= {
      events: new EventsService(this, tree),
      reflect: new ReflectService(this, tree),
      registry: new Registry(this, tree),
    });
  }
}

/** Looked up at each use, so that contexts derived earlier see what is set later. */
function inherited(context: Context, name: "baseUrl" | "logger"): unknown {
  for (let origin = context[originKey]; origin; origin = origin[originKey]) {
    if (Object.hasOwn(origin, name)) return origin[name];
  }
  return undefined;
}

function setHidden(context: Context, name: string, value: unknown): void {
  Object.defineProperty(context, name, { value, writable: true, configurable: true, enumerable: false });
}

/** Hidden members aren't copied to derived contexts. */
function hide(context: Context, name: string): void {
  Object.defineProperty(context, name, { enumerable: false });
}
