export interface BootOptions {
  readonly patch?: readonly string[];
  readonly fromDefaultProfile?: string;
  readonly dumpConfig?: boolean;
  readonly dumpDefaultConfig?: boolean;
  readonly dumpConfigSchema?: boolean;
}

interface ProfileChoice {
  /** Absent when the command line names none. */
  readonly profile: string | undefined;
  /** The default profile that a new one is made after. */
  readonly fromDefaultProfile: string | undefined;
  /** Further patch files, in the order in which they apply. */
  readonly patches: readonly string[];
}

export interface ProfileMode extends ProfileChoice {
  readonly mode: "profile";
  /** For the profile's front end. */
  readonly args: readonly string[];
}

export interface DumpMode extends ProfileChoice {
  readonly mode: "dump-config";
  /** Whether only what the bundles bring is shown. */
  readonly defaultOnly: boolean;
}

export interface DumpSchemaMode extends ProfileChoice {
  readonly mode: "dump-config-schema";
}

export type BootMode = ProfileMode | DumpMode | DumpSchemaMode;

/** What the command line asks for. `program.error` ends the process. */
export function resolveBoot(
  program: { error(message: string): never },
  profile: string | undefined,
  options: BootOptions,
  args: readonly string[],
): BootMode {
  const { patch: patches = [], fromDefaultProfile, dumpConfig, dumpDefaultConfig, dumpConfigSchema } = options;
  if (patches.includes("")) program.error("error: --patch needs a path");
  if (fromDefaultProfile === "") program.error("error: --from-default-profile needs a name");
  const choice = { profile, fromDefaultProfile, patches };
  const dumps = [dumpConfig, dumpDefaultConfig, dumpConfigSchema].filter(Boolean);
  if (dumps.length === 0) return { mode: "profile", ...choice, args };
  if (dumps.length > 1) {
    program.error("error: --dump-config, --dump-default-config, and --dump-config-schema are mutually exclusive");
  }
  if (args.length > 0) {
    program.error(`error: config dumps take no app arguments, got ${args.map((arg) => JSON.stringify(arg)).join(" ")}`);
  }
  if (dumpConfigSchema) return { mode: "dump-config-schema", ...choice };
  if (dumpDefaultConfig && patches.length > 0) {
    program.error("error: --dump-default-config prints the bundle layers and takes no --patch");
  }
  return { mode: "dump-config", ...choice, defaultOnly: dumpDefaultConfig ?? false };
}
