import type { ConfigSchema } from "./config.ts";
import type { Context } from "./context.ts";
import type { EffectResult } from "./effect-result.ts";
import type { Fiber } from "./fiber.ts";
import { Service } from "./service.ts";

/** The services a plugin needs: their names, or a map from name to options. */
export type Inject = readonly string[] | Readonly<Record<string, unknown>>;

interface PluginDeclarations {
  readonly inject?: Inject | undefined;
  readonly Config?: ConfigSchema | undefined;
}

export interface PluginModule extends PluginDeclarations {
  readonly name?: string | undefined;
  apply(ctx: Context, config: never): EffectResult;
}

export type PluginFunction = ((ctx: Context, config: never) => EffectResult) & PluginDeclarations;

export type PluginClass = (new (ctx: Context, config: never) => object) & PluginDeclarations;

export type Plugin = PluginModule | PluginFunction | PluginClass;

/** What may be given as a plugin's config: what its schema takes, else what the plugin itself takes. */
export type ConfigOf<P> = P extends { readonly Config: ConfigSchema<infer Input, infer _Output> }
  ? Input
  : P extends new (ctx: Context, config: infer Config) => unknown
    ? Config
    : P extends (ctx: Context, config: infer Config) => unknown
      ? Config
      : P extends { apply(ctx: Context, config: infer Config): unknown }
        ? Config
        : never;

/** A plugin with its live fibers. */
export interface Runtime {
  readonly plugin: Plugin;
  readonly name: string;
  readonly Config: ConfigSchema | undefined;
  readonly fibers: Fiber[];
}

export function injections(inject: Inject | undefined): [name: string, options: unknown][] {
  if (isNameList(inject)) return inject.map((name) => [name, undefined]);
  return Object.entries(inject ?? {});
}

export function isPlugin(value: unknown): value is Plugin {
  if (typeof value === "function") return true;
  return typeof value === "object" && value !== null && "apply" in value && typeof value.apply === "function";
}

/** Calls the plugin in the way its form asks for. */
export function applyPlugin(plugin: Plugin, ctx: Context, config: unknown): EffectResult {
  if (typeof plugin !== "function") return plugin.apply(ctx, config as never);
  if (!isClass(plugin)) return plugin(ctx, config as never);
  const instance = new plugin(ctx, config as never);
  // A service sees to its start hook itself, because it is also constructed by other plugins.
  if (!(instance instanceof Service)) ctx.fiber.initialize(instance);
  return undefined;
}

function isClass(plugin: PluginFunction | PluginClass): plugin is PluginClass {
  return Object.getOwnPropertyDescriptor(plugin, "prototype")?.writable === false;
}

function isNameList(inject: Inject | undefined): inject is readonly string[] {
  return Array.isArray(inject);
}
