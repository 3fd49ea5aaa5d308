/*
 * Leads from the arguments to a running profile or a dump, and decides which failures become a
 * plain message. The code for running and for dumping is imported only once the mode is known, so
 * a start doesn't load the dumps.
 */
import { BIN_NAME, loadLayeredEnv } from "@quorvane-ai/kiv-app-boot";
import { bootFailureText, withPromptHint } from "./boot-failure.ts";
import { DEFAULT_PROFILE, readCommandLine } from "./command-line.ts";
import { guardOutput } from "./output-guard.ts";
import { composeProfile } from "./profile-composition.ts";

/** Does what the command line asks for. What keeps it from that becomes one message and a failure status. */
export async function runProgram(args: readonly string[]): Promise<void> {
  try {
    await boot(args);
  } catch (error) {
    const text = bootFailureText(error);
    if (text === undefined) throw error;
    process.stderr.write(`kiv: ${text}\n`);
    process.exitCode = 1;
  }
}

async function boot(args: readonly string[]): Promise<void> {
  const mode = readCommandLine(args);
  const profile = mode.profile ?? DEFAULT_PROFILE;
  const launchEnvironment = loadLayeredEnv(BIN_NAME);
  if (mode.mode === "profile") {
    // The hint covers composing alone, where a prompt taken for a profile's name shows up. It gets
    // the mode, in which an unnamed profile is still undefined.
    const composition = await composeProfile(profile, mode.patches, mode.fromDefaultProfile).catch((error: unknown) => {
      throw withPromptHint(error, mode);
    });
    const { runProfile } = await import("./run-profile.ts");
    return runProfile(composition, mode.args, launchEnvironment);
  }
  // A dump has no plugins to stop, so setting the status is enough. runProfile installs a guard
  // that shuts down.
  guardOutput((status) => (process.exitCode = status));
  if (mode.mode === "dump-config") {
    const { dumpConfig } = await import("./dump-config.ts");
    return dumpConfig(profile, mode);
  }
  const { dumpConfigSchema } = await import("./dump-config-schema.ts");
  return dumpConfigSchema(profile, mode);
}
