import { profileLayers, publishResolution, TELEMETRY_DISABLED_VARIABLE } from "@quorvane-ai/kiv-app-boot";
import { type Diagnostic, entryListSchemaOf } from "@quorvane-ai/kiv-config-schema";
import { Context } from "@quorvane-ai/trellon";
import { composeEntries } from "@quorvane-ai/trellon-plugin-include";
import { EntryTree, Loader } from "@quorvane-ai/trellon-plugin-loader";
import { pathToFileURL } from "node:url";
import type { DumpSchemaMode } from "./boot-mode.ts";
import { composeProfile } from "./profile-composition.ts";

/** Prints the JSON Schema of the rows that a profile composes. Loads the plugins for it, and starts none. */
export async function dumpConfigSchema(name: string, mode: DumpSchemaMode): Promise<void> {
  const { profile, resolution, overlays } = await composeProfile(name, mode.patches, mode.fromDefaultProfile);
  const report = ({ level, message }: Diagnostic): void => {
    process.stderr.write(`kiv: ${level}: ${message}\n`);
    if (level === "error") process.exitCode = 1;
  };
  for (const { packageName } of profile.skippedBundles) {
    const bundle = JSON.stringify(packageName);
    const message = `Selected profile bundle ${bundle} could not be loaded; repair or remove its bundle selection.`;
    report({ level: "error", message });
  }
  const telemetryDisabledEnv = process.env[TELEMETRY_DISABLED_VARIABLE];
  const layers = profileLayers({ ...profile, overlays, telemetryDisabledEnv }, profile);
  const { entries } = composeEntries(layers, (message) => report({ level: "warning", message }));

  publishResolution(resolution);
  const root = new Context();
  root.baseUrl = pathToFileURL(`${profile.dir}/`).href;
  await root.plugin(Loader);
  const tree = new EntryTree(root);
  const schema = await entryListSchemaOf(entries, (plugin) => tree.load(plugin), report);
  process.stdout.write(`${JSON.stringify(schema, undefined, 2)}\n`);
  await root.fiber.dispose();
}
