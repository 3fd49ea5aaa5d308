export { LocalBashExecutor, LocalBashExecutor as default } from "./bash-executor.ts";
export { PwshLocalExecutor } from "./pwsh-executor.ts";
export { candidatePwshPaths } from "./pwsh-paths.ts";
