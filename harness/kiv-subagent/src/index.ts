export type { SubagentLifecycle } from "./activations/lifecycle.ts";
export type { AgentNames } from "./activations/trees.ts";
export type { Descendant } from "./directory.ts";
export { SubagentDepthError, SubagentError, type SubagentErrorCode } from "./errors.ts";
export type { InterruptAuthority, SubagentManager } from "./manager.ts";
export type {
  ChildOptions,
  ExternalRun,
  StartRequest,
  StopReason,
  SubagentProvider,
  SubagentResult,
  SubagentRun,
} from "./provider.ts";
export type { CatalogEntry } from "./records/catalog.ts";
export type { SubagentIdentity } from "./records/descriptor.ts";
export type { SubagentTiming } from "./records/timing.ts";
export { SubagentRuntime, SubagentRuntime as default } from "./runtime.ts";
