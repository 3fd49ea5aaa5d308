import { type Context, type Fiber, FiberState, type Plugin, Service } from "@quorvane-ai/trellon";
import type { Entry } from "./entry.ts";
import { type ModuleInternals, moduleInternals, resolveFrom } from "./modules.ts";
import type { EntryRow } from "./options.ts";
import { GlobalRealm } from "./realm.ts";
import { EntryTree } from "./tree.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    loader: Loader;
  }
  interface Events {
    /** Values changed that running plugins read through volatile config fields. */
    "loader/volatile-update"(): void;
  }
}

/** Why an entry's plugin isn't active although it should be. */
export type InactiveOutcome =
  | { kind: "failed"; error: unknown }
  /** With the names of the services that it waits for. */
  | { kind: "pending"; missing: string[] };

export interface InactiveEntry {
  entry: Entry;
  outcome: InactiveOutcome;
}

/** Keeps live plugins in step with lists of entries. */
export class Loader extends Service {
  /** What follows "trellon:" in a row's name, with its plugin. */
  readonly builtins = new Map<string, Plugin>();
  /** The isolation keys of realms that entries share. */
  readonly realm = new GlobalRealm();
  /** The entries that were created through the loader itself. */
  readonly tree: EntryTree;

  /** Why plugins didn't start, by fiber and all together. */
  private readonly failures = new WeakMap<Fiber, unknown>();
  private readonly failureReasons = new WeakSet<WeakKey>();

  constructor(ctx: Context) {
    super(ctx, "loader");
    this.tree = new EntryTree(ctx);
    ctx.on("internal/status", (fiber) => this.noteFailure(fiber), { global: true });
  }

  /** Present only when the process was started with `--expose-internals`. */
  get internal(): ModuleInternals | undefined {
    return moduleInternals();
  }

  override [Service.init](): () => Promise<void> {
    return () => this.tree.root.stop();
  }

  /** Adds an entry and starts it. Answers with its id; the plugin may still be starting. */
  create(row: EntryRow): Promise<string> {
    return this.tree.create(row);
  }

  resolve(id: string): Entry | undefined {
    return this.entries().find((entry) => entry.id === id);
  }

  entries(): Entry[] {
    return this.tree.entries();
  }

  /** Settles when every entry is at rest: active, failed or waiting for services. */
  await(): Promise<void> {
    return this.tree.await();
  }

  /** The entries that should run and don't. Those still starting are left out. */
  inactive(): InactiveEntry[] {
    return this.entries().flatMap((entry) => {
      const { fiber } = entry;
      if (fiber?.state === FiberState.failed) {
        return { entry, outcome: { kind: "failed", error: this.failures.get(fiber) } };
      }
      if (fiber?.state !== FiberState.pending) return [];
      const missing = [...fiber.inject.keys()].filter((name) => fiber.ctx.get(name) === undefined);
      return { entry, outcome: { kind: "pending", missing } };
    });
  }

  /** Whether an error is the reason why an entry's plugin didn't start, and so is known to whoever asks for those. */
  isActivationFailure(error: unknown): boolean {
    return typeof error === "object" && error !== null && this.failureReasons.has(error);
  }

  /** The URL of the module that a specifier names in the module or directory at `parentUrl`. */
  resolveFrom(specifier: string, parentUrl: string): string {
    return resolveFrom(specifier, parentUrl);
  }

  /** Imports a module as the module or directory at `parentUrl` would. */
  async importFrom(specifier: string, parentUrl: string): Promise<unknown> {
    return import(this.resolveFrom(specifier, parentUrl));
  }

  /** The plugin of a loaded module: its main export when it has one, else the module itself. */
  unwrapExports(module: unknown): unknown {
    if (typeof module !== "object" || module === null || !("default" in module)) return module;
    const main = module.default;
    // A module that was compiled to the older format carries its exports, main export included, as main export.
    return typeof main === "object" && main !== null && "__esModule" in main ? this.unwrapExports(main) : main;
  }

  private noteFailure(fiber: Fiber): void {
    if (!fiber.entry || fiber.state !== FiberState.failed) return;
    fiber.await().catch((error: unknown) => {
      this.failures.set(fiber, error);
      if (typeof error === "object" && error !== null) this.failureReasons.add(error);
    });
  }
}
