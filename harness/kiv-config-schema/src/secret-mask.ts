import type { Profile } from "@quorvane-ai/kiv-app-boot";
import { type SchemaNode, withoutSecrets } from "@quorvane-ai/plaxen";
import { composeEntries, type PatchLayer } from "@quorvane-ai/trellon-plugin-include";
import { type EntryRow, isGroupRow } from "@quorvane-ai/trellon-plugin-loader";
import { withPlugins } from "./profile-schema.ts";
import { configOf, withMembers } from "./row-schemas.ts";

/**
 * Answers how to show a row of these layers: with everything masked that its plugin's schema calls secret. Loads the
 * plugins of the rows that have a configuration, and starts none.
 */
export async function secretMask(profile: Profile, layers: PatchLayer[]): Promise<(row: EntryRow) => EntryRow> {
  const schemas = new Map<string, SchemaNode | undefined>();
  await withPlugins(profile, profile.installAnchor, async (load) => {
    for (const { name, config } of withMembers(composeEntries(layers).entries)) {
      if (config === undefined || name.startsWith("trellon:")) continue;
      try {
        schemas.set(name, configOf(await load(name)));
      } catch {
        // Without a schema nothing can be told apart, and a row that doesn't load is what a dump is read for.
      }
    }
  });
  const masked = (row: EntryRow): EntryRow => {
    if (isGroupRow(row)) return { ...row, config: row.config.map(masked) };
    return row.config === undefined ? row : { ...row, config: withoutSecrets(row.config, schemas.get(row.name)) };
  };
  return masked;
}
