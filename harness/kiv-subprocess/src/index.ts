export { openInheritedControlChannel, SUBPROCESS_CONTROL_ENV, SUBPROCESS_CONTROL_FD } from "./control.ts";
export {
  type ChildVariables,
  childEnv,
  layChildVariables,
  scrubbedParentEnv,
  withholdFromChildren,
} from "./environment.ts";
export { SubprocessError, SubprocessExecutableNotFoundError } from "./errors.ts";
export type { CollectedOutput, ManagedProcess, OutputPage, ProcessOutcome } from "./process.ts";
export { SubprocessRuntime } from "./runtime.ts";
export {
  type InputFeed,
  type OutputCollection,
  type StandardInput,
  type StandardOutput,
  SUBPROCESS_STATUS_FD,
  type SubprocessSpec,
} from "./spec.ts";
export { spillDirectory } from "./spill-directory.ts";
export type {
  ForegroundProcess,
  TerminalActivity,
  TerminalEnvironment,
  TerminalHandle,
  TerminalSignal,
  TerminalSpec,
} from "./terminal.ts";
