/*
 * Compares the version ranges that a plugin's manifest states with the running kiv version and
 * describes those that fail. evaluatePluginCompatibility has unmetRequirements collect the failing
 * ranges, and builds an issue only if there are some. An exempted package still yields an issue,
 * so a caller must look at its exempted flag before refusing anything. Manifest parts of the wrong
 * shape end in a TypeError instead of an issue. pluginCompatibilityWarning turns an issue into the
 * text for a person.
 */
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import type { VersionExemptions } from "./version-exemptions.ts";
import { getKivRuntimeVersion, runtimeVersionOf, satisfies } from "./versions.ts";

/**
 * Compared as whole strings: "workspace:^1.0.0" isn't among them and is handed to satisfies like
 * any other range.
 */
const WORKSPACE_RANGES = new Set(["workspace:^", "workspace:~", "workspace:*"]);

/** A package that wasn't made for this harness. */
export interface CompatibilityIssue {
  readonly name: string;
  readonly version: string;
  readonly runtimeVersion: string;
  /** The ranges that aren't met, by "engines.kiv" or the name of a harness package. */
  readonly requirements: Readonly<Record<string, string>>;
  /** Whether the person accepted the risk of running exactly this version here. */
  readonly exempted: boolean;
}

/** Nothing for a package that fits this harness. Exemptions are only read when they matter. */
export function evaluatePluginCompatibility(
  manifest: unknown,
  exemptions: VersionExemptions | (() => VersionExemptions) = {},
  runtimeVersion: string = getKivRuntimeVersion(),
): CompatibilityIssue | undefined {
  const runtime = runtimeVersionOf(runtimeVersion);
  const fields = recordOf(manifest, "Plugin manifest");
  const requirements = unmetRequirements(fields, runtime);
  if (Object.keys(requirements).length === 0) return undefined;
  const { name, version } = fields;
  // Checked this late because only an issue needs both: a manifest without a name passes as long
  // as its ranges are met.
  if (typeof name !== "string" || typeof version !== "string") {
    throw new TypeError("Plugin manifest needs a name and a version");
  }
  const granted = typeof exemptions === "function" ? exemptions() : exemptions;
  const key = `${name}@${version}`;
  const exempted = Object.hasOwn(granted, key) && (granted[key]?.includes(runtime) ?? false);
  return { name, version, runtimeVersion: runtime, requirements, exempted };
}

/** The version ranges that a harness of `runtime` doesn't meet. `engines.kiv` decides alone where there is one. */
export function unmetRequirements(fields: Record<string, unknown>, runtime: string): Record<string, string> {
  const engines = Object.hasOwn(fields, "engines") ? recordOf(fields["engines"], "Plugin manifest engines") : {};
  // With an own engines.kiv, the peer dependencies aren't even read, so malformed ones go
  // unnoticed.
  if (Object.hasOwn(engines, "kiv")) {
    const range = textOf(engines["kiv"], "Plugin manifest engines.kiv");
    return isMet(range, runtime) ? {} : { "engines.kiv": range };
  }
  if (!Object.hasOwn(fields, "peerDependencies")) return {};
  // Every range is checked before the filter below, so a non-string range of an unrelated peer
  // throws as well.
  const peers = Object.entries(recordOf(fields["peerDependencies"], "Plugin manifest peerDependencies")).map(
    ([name, range]) => [name, textOf(range, `Plugin manifest peerDependencies[${JSON.stringify(name)}]`)] as const,
  );
  return Object.fromEntries(
    peers.filter(([name, range]) => /^@quorvane-ai\/kiv(?:-|$)/.test(name) && !isMet(range, runtime)),
  );
}

export function pluginCompatibilityWarning(issue: CompatibilityIssue): string {
  const key = `${issue.name}@${issue.version}`;
  const runtime = issue.runtimeVersion;
  return (
    `Plugin ${key} is incompatible with kiv ${runtime}: requirements ${JSON.stringify(issue.requirements)}. ` +
    "Running it may cause crashes or data loss. " +
    "Update the plugin or install a plugin version compatible with this kiv runtime. " +
    `To accept this risk explicitly, grant the exact-version exemption for ${key} on kiv ${runtime} with ` +
    "`kiv plugin allow-version` or the plugin manager, then retry the installation or restart kiv. " +
    `Exact-version exemption: ${issue.exempted ? "active" : "not active"}.`
  );
}

function isMet(range: string, runtime: string): boolean {
  return WORKSPACE_RANGES.has(range) || satisfies(runtime, range);
}

function recordOf(value: unknown, label: string): Record<string, unknown> {
  if (isPlainRecord(value)) return value;
  throw new TypeError(`${label} must be an object`);
}

function textOf(value: unknown, label: string): string {
  if (typeof value === "string") return value;
  throw new TypeError(`${label} must be a string`);
}
