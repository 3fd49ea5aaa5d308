import type { Profile } from "@quorvane-ai/kiv-app-boot";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { HIDDEN, type SchemaNode, withoutSecrets } from "@quorvane-ai/plaxen";
import { composeEntries, type PatchLayer } from "@quorvane-ai/trellon-plugin-include";
import { type EntryRow, isGroupRow } from "@quorvane-ai/trellon-plugin-loader";
import { withPlugins } from "./profile-schema.ts";
import { configOf, withMembers } from "./row-schemas.ts";

/**
 * Answers how to show a row of these layers: with everything masked that its plugin's schema calls secret. Loads the
 * plugins of the rows that have a configuration, and starts none. `warn` hears of each whose schema can't be had.
 */
export async function secretMask(
  profile: Profile,
  layers: PatchLayer[],
  warn: (message: string) => void,
): Promise<(row: EntryRow) => EntryRow> {
  const schemas = new Map<string, SchemaNode | undefined>();
  const unreadable = new Set<string>();
  await withPlugins(profile, profile.installAnchor, async (load) => {
    for (const { name, config } of withMembers(composeEntries(layers).entries)) {
      if (config === undefined || name.startsWith("trellon:")) continue;
      try {
        schemas.set(name, configOf(await load(name)));
      } catch {
        // A start tells why. A dump is often read to find that out, so it must not fail here.
        unreadable.add(name);
      }
    }
  });
  for (const name of unreadable) {
    warn(`the schema of "${name}" can't be loaded, so every value of its configuration is masked`);
  }
  const masked = (row: EntryRow): EntryRow => {
    if (isGroupRow(row)) return { ...row, config: row.config.map(masked) };
    const { name, config } = row;
    if (config === undefined) return row;
    return { ...row, config: unreadable.has(name) ? withoutValues(config) : withoutSecrets(config, schemas.get(name)) };
  };
  return masked;
}

/** Only the shape and the switches: without a schema, any text or number may be a secret. */
function withoutValues(config: unknown): unknown {
  if (config == null || typeof config === "boolean") return config;
  if (Array.isArray(config)) return config.map(withoutValues);
  if (!isRecord(config)) return HIDDEN;
  return Object.fromEntries(Object.entries(config).map(([key, member]) => [key, withoutValues(member)]));
}
