export type { ShellConfig } from "./config.ts";
export { exitStatusLine, parseExitStatus } from "./exit-status.ts";
export type { CommandEnd, Launch, SandboxJudgement } from "./launch.ts";
export type { SandboxRecord, ShellExecution, ShellOutput, ShellResult } from "./shell-execution.ts";
export { ShellExecutor, type ShellLanguage } from "./shell-executor.ts";
export type { ExpiryAction, ShellRequest, ShellSpec } from "./shell-request.ts";
