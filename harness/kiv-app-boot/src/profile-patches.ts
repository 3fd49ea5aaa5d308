import { join } from "node:path";
import {
  applyPatches,
  composeEntries,
  type EntryOrigin,
  type EntryPatch,
  type PatchLayer,
} from "@quorvane-ai/trellon-plugin-include";
import { entryListSchema, type EntryRow, idsOf } from "@quorvane-ai/trellon-plugin-loader";
import { stringify } from "yaml";
import { loadOptionalPatches } from "./patch-file.ts";
import { PATCH_FILENAME } from "./profile-files.ts";
import { loadProfileDirectory, type Profile, type ProfileContext } from "./profile.ts";

/** Switches telemetry off for everything that a harness runs. */
export const TELEMETRY_DISABLED_VARIABLE = "KIV_TELEMETRY_DISABLED";
const TELEMETRY_ROW = "session-telemetry";

export interface PatchContext extends ProfileContext {
  /** What the patch files of the command line hold. */
  readonly overlays?: EntryPatch[];
  /** The value of `KIV_TELEMETRY_DISABLED`. */
  readonly telemetryDisabledEnv?: string | undefined;
}

/** All patches of a profile in the order in which they apply: each acts on the outcome of those before it. */
export async function readProfilePatches(
  binName: string,
  context: PatchContext,
  initialProfile?: Profile,
): Promise<EntryPatch[]> {
  const profile =
    initialProfile ?? (await loadProfileDirectory(binName, context.dir, context.installAnchor, { home: context.home }));
  return structuredClone(profileLayers(binName, context, profile).flatMap((layer) => layer.patches));
}

/** The same patches with the sources that they come from. */
export function profileLayers(binName: string, context: PatchContext, profile: Profile): PatchLayer[] {
  const homePatchPath = join(context.home, PATCH_FILENAME);
  const layers = [
    ...bundleLayers(profile),
    { label: profile.patchPath, patches: profile.patches },
    { label: homePatchPath, patches: loadOptionalPatches(binName, homePatchPath) ?? [] },
    { label: "--patch", patches: context.overlays ?? [] },
  ];
  const isDisabled = !["", "0", "false"].includes(context.telemetryDisabledEnv?.toLowerCase() ?? "");
  if (!isDisabled || !rowIds(layers.flatMap((layer) => layer.patches)).has(TELEMETRY_ROW)) return layers;
  return [...layers, { label: TELEMETRY_DISABLED_VARIABLE, patches: [{ id: TELEMETRY_ROW, disabled: true }] }];
}

export function bundleLayers(profile: Profile): PatchLayer[] {
  return profile.layers.map(({ packageName, patches }) => ({ label: packageName, patches }));
}

/** The ids of all rows that the patches produce, those inside of groups included. */
export function rowIds(patches: EntryPatch[]): Set<string> {
  return new Set(idsOf(applyPatches([], patches)));
}

/** The rows that layers compose, as YAML, with a comment wherever they come from another source. */
export function dumpLayers(
  layers: PatchLayer[],
  warn?: (message: string) => void,
  shown = (row: EntryRow): EntryRow => row,
): string {
  const { entries, origins } = composeEntries(layers, warn);
  return groupedDump(entries.map(shown), origins);
}

export function groupedDump(composed: EntryRow[], entryOrigins: readonly (EntryOrigin | undefined)[]): string {
  const groups: { label: string; rows: EntryRow[] }[] = [];
  for (const [position, row] of composed.entries()) {
    const origin = entryOrigins[position];
    if (!origin) continue;
    const label =
      origin.patchedBy.length === 0 ? origin.origin : `${origin.origin}, patched by ${origin.patchedBy.join(", ")}`;
    const last = groups.at(-1);
    if (last?.label === label) last.rows.push(row);
    else groups.push({ label, rows: [row] });
  }
  const options = { ...entryListSchema, aliasDuplicateObjects: false };
  return `${groups.map(({ label, rows }) => `# == ${label}\n${stringify(rows, options).trimEnd()}`).join("\n")}\n`;
}
