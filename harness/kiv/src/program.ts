import { loadLayeredEnv } from "@quorvane-ai/kiv-app-boot";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { DEFAULT_PROFILE, readCommandLine } from "./command-line.ts";
import { composeProfile } from "./profile-composition.ts";

/** Does what the command line asks for. What keeps it from that becomes one message and a failure status. */
export async function runProgram(args: readonly string[]): Promise<void> {
  try {
    await boot(args);
  } catch (error) {
    // Anything else is a fault of the program, and needs its trace.
    if (!(error instanceof HarnessError || isSystemError(error))) throw error;
    process.stderr.write(`kiv: ${error.message.replace(/^kiv: /, "")}\n`);
    process.exitCode = 1;
  }
}

/** A file or directory that can't be used, as the system says it. */
function isSystemError(error: unknown): error is NodeJS.ErrnoException {
  return error instanceof Error && "syscall" in error;
}

async function boot(args: readonly string[]): Promise<void> {
  const mode = readCommandLine(args);
  const profile = mode.profile ?? DEFAULT_PROFILE;
  const launchEnvironment = loadLayeredEnv();
  if (mode.mode === "dump-config") {
    const { dumpConfig } = await import("./dump-config.ts");
    return dumpConfig(profile, mode);
  }
  if (mode.mode === "dump-config-schema") {
    const { dumpConfigSchema } = await import("./dump-config-schema.ts");
    return dumpConfigSchema(profile, mode);
  }
  const composition = await composeProfile(profile, mode.patches, mode.fromDefaultProfile);
  const { runProfile } = await import("./run-profile.ts");
  return runProfile(composition, mode.args, launchEnvironment);
}
