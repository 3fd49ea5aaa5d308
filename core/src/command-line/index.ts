export { decodeConsoleText, decoderLabel } from "./console-text.ts";
export {
  bundledNpmCandidates,
  bundledNpmTarball,
  findNpm,
  type FindNpmOptions,
  matchesIntegrity,
  type NpmTarball,
} from "./find-npm.ts";
export { isEntry } from "./is-entry.ts";
export { installNpmTgz, NpmRuntimeError, safeEntryPath } from "./npm-archive.ts";
export {
  CliArgumentError,
  cliSpawnSpec,
  findWindowsCommand,
  type SpawnSpec,
  type SpawnSpecOptions,
  type Variables,
} from "./spawn-spec.ts";
export {
  AUTOUPGRADE_OFF_MARKER,
  type AutoUpgradeInput,
  type AutoUpgradeSwitch,
  cliSessionEnv,
  ensureCliAutoUpgradeOff,
} from "./tool-home.ts";
export { killTree, type KillTreeOptions, startTool, type ToolOptions } from "./tool-process.ts";
