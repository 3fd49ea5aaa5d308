/*
 * Turns the arguments after the program's name into a boot mode. Commander parses the options, and
 * resolveBoot checks how they combine, reporting conflicts through the same program object so that
 * they end like other usage errors.
 */
import { ENVIRONMENT_HELP, getKivRuntimeVersion } from "@quorvane-ai/kiv-app-boot";
import { Command } from "commander";
import { type BootMode, type BootOptions, resolveBoot } from "./boot-mode.ts";

/**
 * The help names it, but the mode leaves an absent profile undefined and runProgram's side fills
 * it in. withPromptHint relies on that difference.
 */
export const DEFAULT_PROFILE = "headless";

/** Reads the command line. Help, and whatever it refuses, ends the process. */
export function readCommandLine(args: readonly string[]): BootMode {
  const program = new Command("kiv")
    .description("Runs an agent harness from a profile.")
    .usage("[options] [profile] [args...]")
    .argument("[profile]", `what to run; by default "${DEFAULT_PROFILE}"`)
    .argument("[args...]", "for the profile's front end, which has a --help of its own")
    .option(
      "--patch <file>",
      "apply a patch file over the profile's rows (repeatable)",
      (file, files: string[] | undefined) => [...(files ?? []), file],
    )
    .option("--from-default-profile <name>", "create a missing profile like this default one")
    .option("--dump-config", "print the rows that the profile composes")
    .option("--dump-default-config", "print the rows of the profile's bundles alone")
    .option("--dump-config-schema", "print the JSON Schema of the profile's rows")
    .version(getKivRuntimeVersion())
    .addHelpText("after", ENVIRONMENT_HELP)
    .passThroughOptions()
    .showHelpAfterError('"kiv --help" shows the usage')
    .parse(args, { from: "user" });
  // Parsing stops at the profile: `kiv x --port 1` gives the profile "x" and the app arguments
  // "--port" and "1".
  const [profile, ...appArgs] = program.args;
  return resolveBoot(program, profile, program.opts<BootOptions>(), appArgs);
}
