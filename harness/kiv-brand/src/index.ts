export { type Brand, brandNumber, brandString } from "./brand.ts";
export {
  CommandDefinitionId,
  CommandId,
  LlmAttemptId,
  MessageId,
  ProviderRequestId,
  ReasoningEffortId,
  SessionId,
  SessionLogOffset,
  SessionSeq,
  ToolCallId,
} from "./ids.ts";
