/*
 * Decides whether an install, upgrade or removal of an allowlisted plugin may be made, and then
 * makes it. planChange only reads from the backend: it throws an OfficialPluginError or returns a
 * ChangePlan. applyChange takes such a plan and lets the backend do the work without checking
 * again. Plan right before applying, because a plan goes stale once the approved versions change.
 */
import type { PluginAction } from "@plenvaro/api/routes/upkeep/official-plugins";
import type { PluginSpec } from "./allowlist.ts";
import type { PluginBackend } from "./plugin-layer.ts";

export type OfficialPluginErrorCode =
  | "not_allowlisted"
  | "unreviewed_version"
  | "already_installed"
  | "not_installed"
  | "up_to_date";

/** A change that may not be made. The message is shown to people. */
export class OfficialPluginError extends Error {
  override readonly name = "OfficialPluginError";
  readonly code: OfficialPluginErrorCode;

  constructor(code: OfficialPluginErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export interface ChangePlan {
  action: PluginAction;
  spec: PluginSpec;
  /** What is installed afterwards, or removed. */
  version: string;
  from_version?: string;
}

export function planChange(
  action: PluginAction,
  name: string,
  allowlist: readonly PluginSpec[],
  backend: Pick<PluginBackend, "approved" | "shippedVersion">,
): ChangePlan {
  const spec = allowlist.find((listed) => listed.name === name);
  if (!spec) throw new OfficialPluginError("not_allowlisted", `${name} 不在这一版的官方插件清单里`);
  const { title, version, source } = spec;
  const installed = backend.approved().get(name);
  if (action === "install" && installed !== undefined) {
    throw new OfficialPluginError("already_installed", `「${title}」已经装着了（${installed}）`);
  }
  if (action !== "install" && installed === undefined) {
    throw new OfficialPluginError("not_installed", `「${title}」还没装`);
  }
  // A removal leaves before the version checks, so a plugin can go even if the harness now ships
  // another version of it.
  if (action === "remove") return { action, spec, version: installed ?? version };
  if (installed === version) throw new OfficialPluginError("up_to_date", `「${title}」已经是 ${version} 了`);
  // An npm plugin compares its reviewed version with itself here, so only a shipped one can fail.
  // With 1.2.0 reviewed and 1.3.0 shipped, the change is refused, as it is when nothing is
  // shipped.
  const shipped = source === "shipped" ? backend.shippedVersion(name) : version;
  if (shipped !== version) {
    const found = shipped === undefined ? "没有带它" : `带的是 ${shipped}`;
    throw new OfficialPluginError("unreviewed_version", `「${title}」审过的是 ${version}，这里的 kiv ${found}`);
  }
  return { action, spec, version, ...(installed !== undefined && { from_version: installed }) };
}

/** Changes the plugin layer, and nothing outside of it. */
export async function applyChange(
  { action, spec }: ChangePlan,
  backend: PluginBackend,
  card_id: string,
  signal: AbortSignal,
): Promise<void> {
  if (action === "remove") await backend.remove(spec.name, card_id);
  else await backend.install(spec, card_id, signal);
}
