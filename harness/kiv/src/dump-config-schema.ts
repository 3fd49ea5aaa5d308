/*
 * Composes a profile as a start would and describes its rows as a schema. Diagnostics go to
 * standard error, so that standard output holds nothing but the JSON.
 */
import { generateConfigSchema } from "@quorvane-ai/kiv-config-schema";
import type { DumpSchemaMode } from "./boot-mode.ts";
import { composedLayers } from "./dump-config.ts";
import { composeProfile } from "./profile-composition.ts";

/** Prints the JSON Schema of the rows that a profile composes. */
export async function dumpConfigSchema(name: string, mode: DumpSchemaMode): Promise<void> {
  const composition = await composeProfile(name, mode.patches, mode.fromDefaultProfile);
  const { profile } = composition;
  const { schema, diagnostics } = await generateConfigSchema(
    profile,
    composedLayers(composition),
    profile.installAnchor,
  );
  for (const { level, message } of diagnostics) process.stderr.write(`kiv: ${level}: ${message}\n`);
  // Setting the status instead of exiting lets the schema still be written after an error.
  if (diagnostics.some(({ level }) => level === "error")) process.exitCode = 1;
  process.stdout.write(`${JSON.stringify(schema, undefined, 2)}\n`);
}
