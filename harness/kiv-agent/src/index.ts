export { agentCarrier, type AgentDispatcher, agentEvents, emitContained } from "./agent-dispatcher.ts";
export type {
  AgentCreated,
  AgentEvents,
  AgentSource,
  AssistantStreamFrame,
  PreStep,
  PreStepDecision,
  RequestError,
  RequestErrorDecision,
} from "./agent-events.ts";
export type {
  AgentFactory,
  AgentHandle,
  CreateAgentOptions,
  NewSession,
  PreparedSession,
  ResumeAgentOptions,
} from "./agent-factory.ts";
export { AgentModel } from "./agent-model.ts";
export { AgentRegistry, AgentRegistry as default } from "./agent-registry.ts";
export type { Agent, AgentOptions, AgentStatus, CancelOptions } from "./agent.ts";
export { abortedCancelCause } from "./cancel-cause.ts";
export { type ConsumedWork, foldConsumedWork } from "./consumed-work.ts";
export { delegationDepthOf } from "./delegation-depth.ts";
export {
  type AgentInbox,
  inboxProjection,
  type InboxSplice,
  type InboxState,
  type InboxTarget,
  spliceInbox,
} from "./inbox.ts";
export { installModelSelection, modelSwitchNotice } from "./model-notice.ts";
export { type ModelSelection, modelSelectionProjection, type RecordedSelections } from "./model-selection.ts";
export { createNotice } from "./notice.ts";
export { requestProposal } from "./request-proposal.ts";
export { leadsToRequest, visibleMessagesOf } from "./step-context.ts";
export { installTurnArchiveAdmission, type SessionActivity } from "./turn-archive.ts";
export { type StepBoundary, type TurnBoundary, turnBoundaryOf } from "./turn-boundary.ts";
