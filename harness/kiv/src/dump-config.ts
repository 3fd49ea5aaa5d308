import { bundleLayers, dumpLayers, profileLayers, TELEMETRY_DISABLED_VARIABLE } from "@quorvane-ai/kiv-app-boot";
import type { DumpMode } from "./boot-mode.ts";
import { composeProfile, prepareProfile } from "./profile-composition.ts";

/** Prints the rows that a profile composes, with where they come from. */
export async function dumpConfig(profile: string, mode: DumpMode): Promise<void> {
  const layers = mode.defaultOnly
    ? bundleLayers(await prepareProfile(profile, false, mode.fromDefaultProfile))
    : await composedLayers(profile, mode);
  process.stdout.write(dumpLayers(layers, (warning) => process.stderr.write(`kiv: warning: ${warning}\n`)));
}

async function composedLayers(name: string, mode: DumpMode): Promise<ReturnType<typeof profileLayers>> {
  const { profile, overlays } = await composeProfile(name, mode.patches, mode.fromDefaultProfile);
  const telemetryDisabledEnv = process.env[TELEMETRY_DISABLED_VARIABLE];
  return profileLayers({ ...profile, overlays, telemetryDisabledEnv }, profile);
}
