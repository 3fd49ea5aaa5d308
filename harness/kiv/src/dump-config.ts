import {
  BIN_NAME,
  bundleLayers,
  dumpLayers,
  profileLayers,
  TELEMETRY_DISABLED_VARIABLE,
} from "@quorvane-ai/kiv-app-boot";
import type { PatchLayer } from "@quorvane-ai/trellon-plugin-include";
import type { DumpMode } from "./boot-mode.ts";
import { type BootComposition, composeProfile, prepareProfile } from "./profile-composition.ts";

/** Prints the rows that a profile composes, with where they come from. */
export async function dumpConfig(profile: string, mode: DumpMode): Promise<void> {
  const layers = mode.defaultOnly
    ? bundleLayers(await prepareProfile(profile, false, mode.fromDefaultProfile))
    : composedLayers(await composeProfile(profile, mode.patches, mode.fromDefaultProfile));
  process.stdout.write(dumpLayers(layers, (warning) => process.stderr.write(`kiv: warning: ${warning}\n`)));
}

export function composedLayers({ profile, overlays }: BootComposition): PatchLayer[] {
  const telemetryDisabledEnv = process.env[TELEMETRY_DISABLED_VARIABLE];
  return profileLayers(BIN_NAME, { ...profile, overlays, telemetryDisabledEnv }, profile);
}
