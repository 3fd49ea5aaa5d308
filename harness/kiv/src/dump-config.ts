/*
 * Prints either the rows of the bundles alone or the layers that patch files and the environment
 * add to them. Warnings go to standard error, apart from the dump. The schema dump uses
 * composedLayers too, so both describe the same rows.
 */
import {
  BIN_NAME,
  bundleLayers,
  dumpLayers,
  profileLayers,
  TELEMETRY_DISABLED_VARIABLE,
} from "@quorvane-ai/kiv-app-boot";
import { secretMask } from "@quorvane-ai/kiv-config-schema";
import type { PatchLayer } from "@quorvane-ai/trellon-plugin-include";
import type { DumpMode } from "./boot-mode.ts";
import { type BootComposition, composeProfile, prepareProfile } from "./profile-composition.ts";

/** Prints the rows that a profile composes, with where they come from, and without the secrets that a person gave them. */
export async function dumpConfig(name: string, mode: DumpMode): Promise<void> {
  const warn = (warning: string): void => void process.stderr.write(`kiv: warning: ${warning}\n`);
  if (mode.defaultOnly) {
    // The `false` loads the profile without its user layer. No mask is passed here, as only bundle
    // rows are printed.
    process.stdout.write(dumpLayers(bundleLayers(await prepareProfile(name, false, mode.fromDefaultProfile)), warn));
    return;
  }
  const composition = await composeProfile(name, mode.patches, mode.fromDefaultProfile);
  const layers = composedLayers(composition);
  // The mask is made from the same layers that are printed.
  process.stdout.write(dumpLayers(layers, warn, await secretMask(composition.profile, layers, warn)));
}

export function composedLayers({ profile, overlays }: BootComposition): PatchLayer[] {
  const telemetryDisabledEnv = process.env[TELEMETRY_DISABLED_VARIABLE];
  return profileLayers(BIN_NAME, { ...profile, overlays, telemetryDisabledEnv }, profile);
}
