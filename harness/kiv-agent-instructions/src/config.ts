/*
 * Defines the plugin's options with their defaults, and resolves them into the settings that
 * discovery works with. The two home options become a list of global roots with absolute paths,
 * each with a label and a form to show to the model. The other options pass through as they are.
 */
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { resolveAgentsHome, resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { AGENTS_GLOBAL_DIRECTORY, USER_GLOBAL_DIRECTORY } from "./scope.ts";

const DEFAULT_PROJECT_ROOT_MARKERS = [".git"];
const DEFAULT_INSTRUCTION_FILE_CANDIDATES = ["AGENTS.md"];
const DEFAULT_LOCAL_INSTRUCTION_FILE_CANDIDATES = ["AGENTS.local.md"];
const DEFAULT_MAX_SOURCE_BYTES = 1024 * 1024;

/**
 * Names only, without separators: "AGENTS.md" passes, "docs/AGENTS.md" doesn't.
 */
const fileName = Schema.string()
  .pattern(/^[^/\\]+$/)
  .required();

export const Config = Schema.object({
  kivHome: Schema.string().description("Holds the user's own AGENTS.md; by default the harness home."),
  agentsHome: Schema.string().description("Holds a second one; by default $KIV_AGENTS_HOME, or else ~/.agents."),
  projectRootMarkers: Schema.array(Schema.string().required())
    .default(DEFAULT_PROJECT_ROOT_MARKERS)
    .description("Names whose presence makes a directory the root of a project."),
  instructionFileCandidates: Schema.array(fileName)
    .default(DEFAULT_INSTRUCTION_FILE_CANDIDATES)
    .description("The instruction files that are looked for in each directory of a project."),
  localInstructionFileCandidates: Schema.array(fileName)
    .default(DEFAULT_LOCAL_INSTRUCTION_FILE_CANDIDATES)
    .description("Personal instruction files, which are read after those."),
  maxBytes: Schema.natural().min(1).description("The size of one instruction message; by default there is no limit."),
  maxSourceBytes: Schema.natural()
    .min(1)
    .default(DEFAULT_MAX_SOURCE_BYTES)
    .description("A larger instruction file isn't read at all."),
}).default({});

export type InstructionsConfig = Resolved<typeof Config>;

/** A directory whose instructions hold in every project. */
export interface GlobalRoot {
  /**
   * Stands in for the directory in scopes, so these don't depend on where the home is.
   */
  readonly label: string;
  readonly directory: string;
  /** What the model is told in place of the path. */
  readonly display: string;
}

export interface Settings {
  /**
   * In order of discovery: the harness home comes before the agents home.
   */
  readonly globalRoots: readonly GlobalRoot[];
  readonly projectRootMarkers: readonly string[];
  readonly instructionFileCandidates: readonly string[];
  readonly localInstructionFileCandidates: readonly string[];
  readonly maxBytes: number | undefined;
  readonly maxSourceBytes: number;
}

export function resolveConfig({ kivHome, agentsHome, maxBytes, ...discovery }: InstructionsConfig): Settings {
  // An empty option falls back like a missing one. Both paths are made absolute, so that they can
  // be compared below.
  const globalRoots = userGlobalRoots(resolve(kivHome || resolveKivHome()), resolve(agentsHome || resolveAgentsHome()));
  return { ...discovery, globalRoots, maxBytes: maxBytes ?? undefined };
}

function userGlobalRoots(kivHome: string, agentsHome: string): GlobalRoot[] {
  // A harness home at its usual place is shown as `~/.kiv`, and one anywhere else as `$KIV_HOME`,
  // so its real path stays out of the display.
  const rootOf = (label: string, directory: string, usualName: string, variable: string): GlobalRoot => ({
    label,
    directory,
    display: directory === join(homedir(), usualName) ? `~/${usualName}` : `$${variable}`,
  });
  const own = rootOf(USER_GLOBAL_DIRECTORY, kivHome, ".kiv", "KIV_HOME");
  // One directory under two labels would give its file to the model twice, because duplicates are
  // only dropped within the same label.
  if (agentsHome === kivHome) return [own];
  return [own, rootOf(AGENTS_GLOBAL_DIRECTORY, agentsHome, ".agents", "KIV_AGENTS_HOME")];
}
