/*
 * Takes a snapshot of the loader's entries as plain strings and counts, so that a startup can be
 * reported on. Each entry is first reduced to its state, and the services that pending ones lack
 * are then matched by name against the provider records in the reflection store. Nothing is cached
 * or changed, so a later call can give another picture.
 */
import { Context, type Fiber, fiberStateName } from "@quorvane-ai/trellon";
import type { Entry } from "@quorvane-ai/trellon-plugin-loader";

/**
 * Applies to plugins and to waits separately: 300 entries give 256 plugins and 44 omitted.
 */
const LIMIT = 256;

export interface PluginState {
  readonly id: string;
  readonly module: string;
  readonly version: string;
  readonly state: string;
  readonly source: string;
  /** The services that a pending plugin waits for. */
  readonly missing: readonly string[];
}

/** A service that a plugin waits for, with whoever provides one of that name. */
export interface MissingService {
  readonly consumer: string;
  readonly service: string;
  readonly providers: readonly {
    readonly entry: string;
    readonly state: string;
    readonly visibility: "same-scope" | "other-scope";
  }[];
}

/** What is mounted, without any configuration. */
export interface StartupComposition {
  readonly plugins: readonly PluginState[];
  readonly services: readonly MissingService[];
  readonly omittedPlugins: number;
  readonly omittedServices: number;
}

export function captureStartupComposition(ctx: Context): StartupComposition {
  const entries = ctx.loader.entries().map((entry) => ({ entry, plugin: pluginState(ctx, entry) }));
  const [active, others] = [true, false].map((isActive) =>
    entries.filter(({ plugin }) => (plugin.state === "active") === isActive),
  ) as [typeof entries, typeof entries];
  // Entries that aren't active come first, so that the limit cuts active ones before them.
  const ordered = [...others, ...active];
  const waits = ordered.flatMap(({ entry, plugin }) => {
    const { fiber } = entry;
    return fiber ? plugin.missing.map((service) => ({ fiber, consumer: plugin.id, service })) : [];
  });
  // Providers are looked up only for the waits that are kept, since each lookup goes through the
  // whole store.
  return {
    plugins: ordered.slice(0, LIMIT).map(({ plugin }) => plugin),
    services: waits
      .slice(0, LIMIT)
      .map(({ fiber, consumer, service }) => ({ consumer, service, providers: providersOf(fiber, service) })),
    omittedPlugins: Math.max(0, ordered.length - LIMIT),
    omittedServices: Math.max(0, waits.length - LIMIT),
  };
}

export function pluginState(ctx: Context, entry: Entry): PluginState {
  const module = entry.options.name;
  const source = entry.parent.tree.ctx.baseUrl;
  const state = stateOf(entry);
  return {
    id: entry.id,
    module,
    version: (source === undefined ? undefined : versionOf(ctx, module, source)) ?? "unknown",
    state,
    source: source ?? "unknown",
    missing: state === "pending" && entry.fiber ? missingServices(entry.fiber) : [],
  };
}

/**
 * The order matters: a disabled entry is "disabled" with or without a fiber, and "failed" is left
 * for an enabled one that has none.
 */
function stateOf(entry: Entry): string {
  if (entry.disabled) return "disabled";
  return entry.fiber ? fiberStateName(entry.fiber.state) : "failed";
}

function versionOf(ctx: Context, module: string, source: string): string | undefined {
  try {
    return ctx.get("pluginPackages")?.packageOf(module, source)?.version;
  } catch {
    // The report is about something else, and better without a version than not there.
    return undefined;
  }
}

/**
 * Asks the fiber's own context, so a service that exists only in another scope is still missing
 * here.
 */
function missingServices(fiber: Fiber): string[] {
  return [...fiber.inject.keys()].filter((name) => fiber.ctx.get(name) === undefined);
}

function providersOf(consumer: Fiber, service: string): MissingService["providers"] {
  // One name can stand for different keys in different scopes. A provider under another key is
  // listed as "other-scope", and an empty list means that the store has no record of that name.
  const key = consumer.ctx[Context.isolate].get(service);
  return [...consumer.ctx.reflect.store.values()]
    .filter((record) => record.name === service)
    .map(({ ctx, key: providedKey }) => ({
      entry: ctx.fiber.entry?.id ?? "unknown",
      state: fiberStateName(ctx.fiber.state),
      visibility: providedKey === key ? "same-scope" : "other-scope",
    }));
}
