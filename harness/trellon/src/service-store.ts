import type { Context } from "./context.ts";
import type { Fiber } from "./fiber.ts";
import { isolateKey } from "./keys.ts";

export interface ProvideOptions {
  /** Asked for each plugin that injects the service, with the service as that plugin sees it. */
  accepts?: ((value: unknown, consumer: Context) => boolean) | undefined;
  /** Called each time the last plugin that used the service has let go of it. */
  released?: (() => void) | undefined;
}

/** One provided service. */
export class ServiceRecord {
  readonly name: string;
  /** The isolation key under which it was provided. */
  readonly key: symbol;
  /** The providing context. */
  readonly ctx: Context;
  readonly options: ProvideOptions;
  value: unknown;
  /** Set when the service is being taken back while its provider stays. */
  withdrawn = false;
  /** The fibers that run with this service. It can't go before they have let go of it. */
  readonly dependents = new Set<Fiber>();
  private waiting: (() => void)[] = [];

  constructor(ctx: Context, name: string, value: unknown, options: ProvideOptions) {
    this.ctx = ctx;
    this.name = name;
    this.key = ctx[isolateKey].get(name);
    this.value = value;
    this.options = options;
  }

  /** Settles when no fiber depends on the service. */
  unused(): Promise<void> {
    if (this.dependents.size === 0) return Promise.resolve();
    return new Promise((resolve) => this.waiting.push(resolve));
  }

  release(fiber: Fiber): void {
    this.dependents.delete(fiber);
    if (this.dependents.size > 0) return;
    for (const resolve of this.waiting.splice(0)) resolve();
    try {
      this.options.released?.();
    } catch (error) {
      this.ctx.logger.error(error);
    }
  }
}

/** The services of one context tree, and the fibers that inject them. */
export class ServiceStore {
  private readonly records = new Map<string, Map<symbol, ServiceRecord>>();
  private readonly consumers = new Map<string, Set<Fiber>>();

  find(name: string, key: symbol): ServiceRecord | undefined {
    return this.records.get(name)?.get(key);
  }

  /** Whether a service of that name exists under any key. */
  has(name: string): boolean {
    return this.records.has(name);
  }

  *values(): Generator<ServiceRecord, void, undefined> {
    for (const byKey of this.records.values()) yield* byKey.values();
  }

  add(record: ServiceRecord): void {
    const byKey = this.records.get(record.name);
    if (byKey) byKey.set(record.key, record);
    else this.records.set(record.name, new Map([[record.key, record]]));
  }

  remove(record: ServiceRecord): void {
    const byKey = this.records.get(record.name);
    byKey?.delete(record.key);
    if (byKey?.size === 0) this.records.delete(record.name);
  }

  consumersOf(name: string): Iterable<Fiber> {
    return this.consumers.get(name) ?? [];
  }

  addConsumer(fiber: Fiber): void {
    for (const name of fiber.inject.keys()) {
      const fibers = this.consumers.get(name);
      if (fibers) fibers.add(fiber);
      else this.consumers.set(name, new Set([fiber]));
    }
  }

  removeConsumer(fiber: Fiber): void {
    for (const name of fiber.inject.keys()) {
      const fibers = this.consumers.get(name);
      fibers?.delete(fiber);
      if (fibers?.size === 0) this.consumers.delete(name);
    }
  }
}
