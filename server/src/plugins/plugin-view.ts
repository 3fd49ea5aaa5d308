/*
 * Shapes plugins and planned changes for their readers: a view for the API, and a payload with a
 * one-line summary for the approval card. cardPayload and storedPayload lead from a plan to what
 * the card keeps, and changeOf reads the change back out of it. The integrity value is left out of
 * both view and card.
 */
import type { OfficialPluginView, PluginAction } from "@plenvaro/api/routes/upkeep/official-plugins";
import type { JsonObject } from "@plenvaro/contracts";
import { recordOf, textOf, textsOf } from "@plenvaro/contracts/lenient";
import type { PluginSpec } from "./allowlist.ts";
import type { ChangePlan } from "./change-plan.ts";
import type { PluginBackend } from "./plugin-layer.ts";

export interface PendingChange {
  name: string;
  action: PluginAction;
  version: string;
  approval_item_id: string;
}

export function pluginView(
  spec: PluginSpec,
  backend: Pick<PluginBackend, "approved" | "shippedVersion">,
  pending?: PendingChange,
): OfficialPluginView {
  const { integrity: _, tools, ...shown } = spec;
  const installed = backend.approved().get(spec.name);
  const shipped = spec.source === "shipped" ? backend.shippedVersion(spec.name) : undefined;
  return {
    ...shown,
    tools: [...tools],
    ...(installed !== undefined && { installed_version: installed }),
    ...(shipped !== undefined && { available_version: shipped }),
    state: pending ? "pending" : stateOf(spec, installed, shipped),
    ...(pending && { pending }),
  };
}

/**
 * A shipped plugin whose version isn't the reviewed one is unreviewed even when it is installed.
 * Past that, any difference counts as upgradable: with 2.0.0 reviewed, both 1.9.0 and 2.1.0 do.
 */
function stateOf({ source, version }: PluginSpec, installed?: string, shipped?: string): OfficialPluginView["state"] {
  if (source === "shipped" && shipped !== version) return "unreviewed";
  if (installed === undefined) return "available";
  return installed === version ? "installed" : "upgradable";
}

export interface CardPayload extends Omit<PluginSpec, "integrity"> {
  action: PluginAction;
  from_version?: string;
}

export function cardPayload({ action, spec, version, from_version }: ChangePlan): CardPayload {
  const { integrity: _, ...shown } = spec;
  // The plan's version has to come after the spec's, to replace it. Removing an installed 1.9.0
  // while the list says 2.0.0 must show 1.9.0, and the same value is compared again when the card
  // is applied.
  return { action, ...shown, version, ...(from_version !== undefined && { from_version }) };
}

/** Nothing for a payload that names no change. */
export function changeOf(payload: unknown): Pick<CardPayload, "action" | "name" | "version"> | undefined {
  // Only action and name decide whether there is a change. A wrong version is caught later, when
  // it is compared with the new plan.
  const { action, name, version } = recordOf(payload);
  const isAction = action === "install" || action === "upgrade" || action === "remove";
  return isAction && textOf(name) !== "" ? { action, name: textOf(name), version: textOf(version) } : undefined;
}

/** What the card says of the plugin, in one line. */
export function summaryOf(p: CardPayload): string {
  const version = p.from_version === undefined ? `版本 ${p.version}` : `从 ${p.from_version} 升到 ${p.version}`;
  const source = p.source === "shipped" ? "Quorvane 官方（kiv 自带的可选包）" : "Quorvane 官方（npm）";
  const tools = p.tools.length === 0 ? "不给 AI 加工具" : `给 AI 加这些工具：${textsOf(p.tools).join("、")}`;
  const net = p.network ? `会出网：${p.network_note ?? ""}` : "不出网";
  return `${p.name}，${version}，来源：${source}，许可证 ${p.license}。${tools}；${net}。`;
}

export function storedPayload(payload: CardPayload): JsonObject {
  return { ...payload, tools: [...payload.tools] };
}
