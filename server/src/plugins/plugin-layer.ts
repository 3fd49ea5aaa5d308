import { readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { findPackageJSON } from "node:module";
import { join } from "node:path";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import type { JsonFile, JsonFileForm } from "@plenvaro/core";
import { encodeFileName, isRecord } from "@quorvane-ai/kiv-util-values";
import type { CommandLine } from "../command-line/command-line.ts";
import type { PluginSpec } from "./allowlist.ts";

/** What is installed, and what it takes to change that. */
export interface PluginBackend {
  /** The plugin layer. */
  readonly dir: string;
  /** Installed versions by name: those that a person has approved. */
  approved(): ReadonlyMap<string, string>;
  /** Of an optional package that comes with the harness. */
  shippedVersion(name: string): string | undefined;
  install(spec: PluginSpec, card_id: string, signal: AbortSignal): Promise<void>;
  remove(name: string, card_id: string): Promise<void>;
  /** Whether this card's change has been made. */
  hasApplied(card_id: string): boolean;
}

export interface ApprovedPlugins {
  version: 1;
  plugins: Readonly<Record<string, string>>;
  /** The card of the last change. After a crash, its decision is heard again. */
  last_card?: string;
}

export const APPROVED_FORM: JsonFileForm<ApprovedPlugins> = {
  initial: { version: 1, plugins: {} },
  parse(json) {
    const { plugins, last_card } = recordOf(json);
    if (!isRecord(plugins)) throw new Error("it lists no plugins");
    const versions = Object.entries(plugins).map(([name, version]) => [name, textOf(version)] as const);
    return {
      version: 1,
      plugins: Object.fromEntries(versions.filter(([, version]) => version !== "")),
      ...(typeof last_card === "string" && { last_card }),
    };
  },
};

export interface LayerOptions {
  dir: string;
  file: JsonFile<ApprovedPlugins>;
  commandLine: () => Promise<Pick<CommandLine, "installPackage">>;
}

/** Each plugin from the registry has a directory of its own, so none changes what another one uses. */
export function openPluginLayer({ dir, file, commandLine }: LayerOptions): PluginBackend {
  const directoryOf = (name: string): string => join(dir, "packages", encodeFileName(name));
  const record = (card_id: string, change: (plugins: Map<string, string>) => void): void => {
    const plugins = new Map(Object.entries(file.read().plugins));
    change(plugins);
    file.write({ version: 1, plugins: Object.fromEntries(plugins), last_card: card_id });
  };
  return {
    dir,
    approved: () => new Map(Object.entries(file.read().plugins)),
    shippedVersion,
    async install(spec, card_id, signal) {
      if (spec.source === "npm") {
        const install = {
          spec: `${spec.name}@${spec.version}`,
          directory: directoryOf(spec.name),
          // The harness that mounts the plugin has the packages that it shares with it.
          options: ["--legacy-peer-deps"],
          problemIn: (directory: string) => problemWithPackage(directory, spec),
        };
        const { phase, code, detail } = await (await commandLine()).installPackage(install, signal);
        if (phase === "cancelled") throw new Error("服务停下时还没装完，请重新点一次");
        if (phase === "failed") throw new Error(`没装上（${code ?? "failed"}）：${detail ?? ""}`);
      }
      record(card_id, (plugins) => plugins.set(spec.name, spec.version));
    },
    async remove(name, card_id) {
      // It counts as removed only when it is. After a crash, the same decision finishes this.
      await rm(directoryOf(name), { recursive: true, force: true, maxRetries: 3 });
      record(card_id, (plugins) => plugins.delete(name));
    },
    hasApplied: (card_id) => file.read().last_card === card_id,
  };
}

function shippedVersion(name: string): string | undefined {
  try {
    const path = findPackageJSON(name, import.meta.url);
    return path && (textOf(recordOf(JSON.parse(readFileSync(path, "utf8"))).version) || undefined);
  } catch {
    // This release comes without it.
    return undefined;
  }
}

/**
 * npm has checked the archive against the registry's word. This checks that word against the reviewed one, which also
 * covers what the archive brings or pins. A dependency that the registry chose today was reviewed by nobody.
 */
function problemWithPackage(directory: string, { name, integrity }: PluginSpec): string | undefined {
  const lock: unknown = JSON.parse(readFileSync(join(directory, "package-lock.json"), "utf8"));
  const { "": _, [`node_modules/${name}`]: plugin, ...others } = recordOf(recordOf(lock).packages);
  const { integrity: found, hasShrinkwrap } = recordOf(plugin);
  if (found !== integrity) return `${name} 和审过的那一份对不上`;
  const isReviewed = ([path, entry]: [string, unknown]): boolean =>
    path.startsWith(`node_modules/${name}/`) && (hasShrinkwrap === true || recordOf(entry).inBundle === true);
  const unreviewed = Object.entries(others).find((entry) => !isReviewed(entry));
  return unreviewed && `${name} 会带进没审过的包：${unreviewed[0].replace(/^.*node_modules\//, "")}`;
}
