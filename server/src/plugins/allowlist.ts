import { readFileSync } from "node:fs";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { textsOf } from "@plenvaro/contracts/lenient";
import type { Environment } from "../assembly/server.ts";

/** An official plugin that this release has reviewed. */
export interface PluginSpec {
  /** Of its package. */
  name: string;
  title: string;
  /** The version that was reviewed. No other is installed. */
  version: string;
  /** "shipped": an optional package that comes with the harness. "npm": the package registry has it. */
  source: "shipped" | "npm";
  license: string;
  /** The names of the tools that it gives agents. */
  tools: readonly string[];
  /** Whether it reaches the network. */
  network: boolean;
  network_note?: string;
  /** Of an "npm" package: what the reviewed archive's integrity value is. */
  integrity?: string;
}

const SHIPPED: readonly PluginSpec[] = [
  {
    name: "@quorvane-ai/kiv-mcp-client",
    title: "MCP 客户端",
    version: "0.1.0",
    source: "shipped",
    license: "与 kiv 相同",
    tools: ["mcp__*"],
    network: true,
    network_note: "连到配置里填的那台 MCP 服务器",
  },
];

/** Names a JSON file with the plugins that a release has reviewed beside the shipped ones. */
const FILE_VARIABLE = "PLENVARO_OFFICIAL_PLUGINS";

/** Throws when the release's own list can't be used. */
export function allowlistOf({ [FILE_VARIABLE]: file }: Environment): readonly PluginSpec[] {
  if (!file?.trim()) return SHIPPED;
  const json: unknown = JSON.parse(readFileSync(file.trim(), "utf8"));
  if (!Array.isArray(json)) throw new Error("it holds no list");
  return [...SHIPPED, ...json.map(publishedSpec)];
}

export function problemWithAllowlist(env: Environment): string | undefined {
  try {
    allowlistOf(env);
    return undefined;
  } catch (error) {
    return `${FILE_VARIABLE} names a list of plugins that can't be used: ${String(error)}`;
  }
}

function publishedSpec(row: unknown): PluginSpec {
  const { name, title, version, license, tools, network, network_note, integrity } = isRecord(row) ? row : {};
  const isNamed = typeof name === "string" && typeof title === "string" && typeof version === "string";
  if (!isNamed || typeof license !== "string" || typeof integrity !== "string") {
    throw new Error(`each plugin needs a name, title, version, license and integrity: ${JSON.stringify(row)}`);
  }
  return {
    name,
    title,
    version,
    source: "npm",
    license,
    tools: textsOf(tools),
    network: network !== false,
    ...(typeof network_note === "string" && { network_note }),
    integrity,
  };
}
