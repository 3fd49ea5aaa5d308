export { connectToolExecutor, type Connector } from "./connect-tool-executor.ts";
export { createDraftRewriteLoop, type DraftAnswer, type DraftOutcome } from "./draft-rewrite.ts";
export { createNoNewResultsGuard } from "./no-new-results.ts";
export { createRepeatCallGuard } from "./repeat-call.ts";
export {
  createRepeatFailureGuard,
  finalizeRepeatHalt,
  type Halt,
  repeatHaltDenial,
  repeatHaltPrompt,
} from "./repeat-failure.ts";
export { BAD_TOOL_ARGS_KEY, gateToolCall, toolArgsDenial } from "./tool-gate.ts";
export { WebUsageCounter } from "./web-usage.ts";
