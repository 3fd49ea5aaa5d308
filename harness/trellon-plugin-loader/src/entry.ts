import { isDeepStrictEqual } from "node:util";
import { type Context, type Fiber, FiberState, type Plugin } from "@quorvane-ai/trellon";
import { type ConfigSchema, equal } from "./equal.ts";
import { evaluate, interpolate, isJsExpr } from "./expression.ts";
import type { EntryGroup } from "./group.ts";
import { configFor, holdsEntries } from "./marker.ts";
import { type EntryOptions, isGroupRow } from "./options.ts";
import { LocalRealm } from "./realm.ts";
import type { EntryTree } from "./tree.ts";
import { refillVolatile } from "./volatile.ts";

declare module "@quorvane-ai/trellon" {
  interface Fiber {
    /** The loader entry that the fiber was started for. */
    entry?: Entry | undefined;
  }
}

/** One row of an entry list, with the fiber that runs for it. */
export class Entry {
  /** The row as written. */
  options: EntryOptions;
  readonly parent: EntryGroup;
  /** Whether the row switched the plugin off when it was last looked at. */
  disabled = false;
  /** Absent while the entry is disabled or its module is still being loaded. */
  fiber: Fiber | undefined;
  /** The group that the plugin opened for its members. */
  subgroup: EntryGroup | undefined;
  /** The tree of its own that the plugin opened. */
  subtree: EntryTree | undefined;

  private readonly realm: LocalRealm;
  /** The latest hand-over of a config to the running plugin, and whether it goes on. */
  private change: Promise<void> = Promise.resolve();
  private isChanging = false;
  /** Whether it was stopped, and so has to start anew whatever row comes. */
  private isStopped = false;

  constructor(parent: EntryGroup, options: EntryOptions) {
    this.parent = parent;
    this.options = options;
    this.realm = new LocalRealm(options.id);
  }

  /** The row's id, behind that of the entry whose plugin opened the tree. */
  get id(): string {
    const { owner } = this.parent.tree;
    return owner ? `${owner.id}:${this.options.id}` : this.options.id;
  }

  /** Settles when the plugin has got its config, or has started or stopped. Absent while it is at rest. */
  get moving(): Promise<void> | undefined {
    if (this.isChanging) return this.change;
    const { fiber } = this;
    const isAtRest = fiber?.state !== FiberState.loading && fiber?.state !== FiberState.unloading;
    return isAtRest ? undefined : fiber.await();
  }

  private get hasEnded(): boolean {
    return this.fiber?.state === FiberState.failed || this.fiber?.state === FiberState.disposed;
  }

  /**
   * Changes fields of the row; one that is `undefined` goes. Settles when the plugin runs with them, and fails when it
   * can't. The old fiber is gone before a new one starts.
   */
  async update(changes: Partial<EntryOptions>): Promise<void> {
    await this.parent.tree.change(this, changes);
    await this.change;
    await this.fiber;
  }

  /**
   * Loads what the plugin needs and answers with the step that starts it. What goes wrong becomes the failure of the
   * entry's fiber: that is where diagnostics look.
   */
  async prepare(): Promise<() => void> {
    const ctx = this.context();
    this.isStopped = false;
    try {
      this.disabled = await isSwitchedOff(ctx, this.options);
      if (this.disabled) return () => {};
      const plugin = await this.parent.tree.load(this.options.name);
      const config = await configFor(plugin, this.options.config, (value) => interpolate(ctx, value));
      return () => this.start(ctx, plugin, config);
    } catch (error) {
      return () => this.start(ctx, failedPlugin(this.options.name, error), undefined);
    }
  }

  async stop(): Promise<void> {
    this.isStopped = true;
    await this.fiber?.dispose();
    this.change = Promise.resolve();
    this.isChanging = false;
    this.fiber = undefined;
    this.subgroup = undefined;
    this.subtree = undefined;
  }

  /** Stops what doesn't go on with the row's new form: the plugin, or else such members of its group. */
  async makeWayFor(options: EntryOptions | undefined): Promise<void> {
    if (isDeepStrictEqual(this.options, options)) return;
    if (!options || !(await this.goesOnWith(options))) return this.stop();
    const plugin = this.fiber?.runtime?.plugin;
    if (!isGroupRow(options) || !plugin || !holdsEntries(plugin)) return;
    // A group that is starting is about to start the members of its old form. Its failure is reported by its fiber.
    await this.moving?.catch(() => undefined);
    const rows = new Map(options.config.map((row) => [row.id, row as EntryOptions]));
    const members = this.subgroup?.entries ?? [];
    await Promise.all(members.map((member) => member.makeWayFor(rows.get(member.options.id))));
  }

  /** Takes on the form that it made way for. A plugin with entries is waited for; any other restarts by itself. */
  async follow(options: EntryOptions): Promise<void> {
    const previous = this.options;
    this.options = options;
    if (this.isStopped || (this.hasEnded && !isDeepStrictEqual(previous, options))) {
      await this.stop();
      const start = await this.prepare();
      start();
      return;
    }
    const plugin = this.fiber?.runtime?.plugin;
    if (!plugin || isDeepStrictEqual(previous.config, options.config)) return;
    const ctx = this.context();
    const change = this.handOver(plugin, ctx);
    this.change = change;
    this.isChanging = true;
    const done = change
      .catch((error: unknown) => {
        // A plugin that doesn't start with the new config has reported that itself.
        if (this.fiber?.state !== FiberState.failed) ctx.logger.error("entry %C keeps its old config:", this.id, error);
      })
      .finally(() => {
        if (this.change === change) this.isChanging = false;
      });
    if (holdsEntries(plugin)) await done;
  }

  private async handOver(plugin: Plugin, ctx: Context): Promise<void> {
    const written = this.options.config;
    const config = await configFor(plugin, written, (value) => interpolate(ctx, value));
    // A later form of the row may have been quicker.
    if (isDeepStrictEqual(written, this.options.config)) await this.fiber?.update(config);
  }

  /** Whether the running fiber goes on with the row, apart from its config. */
  private async goesOnWith(options: EntryOptions): Promise<boolean> {
    const keys = ["name", "inject", "isolate"] as const;
    if (!this.fiber || !keys.every((key) => isDeepStrictEqual(this.options[key], options[key]))) return false;
    // A switch that can't be evaluated is reported by the new start.
    return !(await isSwitchedOff(this.context(), options).catch(() => true));
  }

  private start(ctx: Context, plugin: Plugin, config: unknown): void {
    const { tree } = this.parent;
    const fiber = this.apply(ctx, plugin, config);
    fiber.entry = this;
    fiber.label = `entry ${this.id} (${this.options.name})`;
    let current = config;
    // Ahead of the plugin's own hooks, which are only asked about what it can't see through its volatile fields.
    fiber.updateHooks.unshift((next, restart) => {
      const previous = current;
      current = next;
      // Members of a group also change without a new config, so the group itself compares.
      const isSame = !holdsEntries(plugin) && equal(previous, next, fiber.runtime?.Config as ConfigSchema | undefined);
      if (!isSame) return restart();
      if (refillVolatile(fiber, next)) tree.ctx.events.announce("loader/volatile-update");
      return undefined;
    });
    this.fiber = fiber;
    if (tree.enableLogs) tree.ctx.logger.info("entry %C started (%s)", this.id, this.options.name);
  }

  private apply(ctx: Context, plugin: Plugin, config: unknown): Fiber {
    try {
      return ctx.plugin(plugin, config as never, this.options.inject ?? []);
    } catch (error) {
      // The module exports no plugin.
      return ctx.plugin(failedPlugin(this.options.name, error));
    }
  }

  private context(): Context {
    let { ctx } = this.parent;
    const { realm } = this.parent.tree.loader;
    for (const [service, label] of Object.entries(this.options.isolate ?? {})) {
      const key = label === true ? this.realm.access(service, true) : realm.access(`${service}@${label}`, true);
      ctx = ctx.isolate(service, key);
    }
    return ctx;
  }
}

async function isSwitchedOff(ctx: Context, { disabled }: EntryOptions): Promise<boolean> {
  return Boolean(isJsExpr(disabled) ? await evaluate(ctx, disabled) : disabled);
}

function failedPlugin(name: string, error: unknown): Plugin {
  return {
    name,
    apply() {
      throw error;
    },
  };
}
