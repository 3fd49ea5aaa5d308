import type {
  CommandId,
  MessageId,
  ReasoningEffortId,
  SessionId,
  SessionSeq,
  ToolCallId,
} from "@quorvane-ai/kiv-brand";
import type {
  AssistantMessage,
  DeveloperMessage,
  LlmFailure,
  ModelMessage,
  StreamRecord,
  SystemMessage,
  TokenUsage,
  ToolMessage,
  UserMessage,
} from "@quorvane-ai/kiv-llm";
import type { CatalogFact } from "@quorvane-ai/kiv-session-format";
import type { RequestHeader } from "./request-header.ts";

/**
 * The data of each type of event.
 *
 * Here stand the events of the conversation and those that more than their writer reads. The others are declared by the
 * package that writes them:
 *
 *     declare module "@quorvane-ai/kiv-session" {
 *       interface SessionEvents { "goal/change": GoalChange }
 *     }
 *
 * A type also needs its rules in `event-members.ts`, or no log may hold it.
 */
export interface SessionEvents {
  "turn/start": { readonly turn: number };
  "turn/end": { readonly turn: number; readonly reason: TurnEndReason };
  "step/start": StepPosition;
  "step/end": StepPosition;

  "request/header": { readonly header: RequestHeader };
  "request/context": RequestContext;

  "system/message": StepPosition & { readonly message: SystemMessage };
  "developer/message": {
    readonly message: DeveloperMessage;
    /** The request header that declares the tools which the message adds. */
    readonly headerSeq?: SessionSeq;
  };
  "user/message": UserMessage;
  "assistant/message": Settlement & {
    readonly message: AssistantMessage;
    /** Absent when the answer was cut off before the provider had counted. */
    readonly usage?: TokenUsage;
    readonly interrupted?: boolean;
  };
  /** A model call that failed. */
  "assistant/attempt": Settlement;
  "llm/retry": StepPosition & {
    readonly provider: string;
    readonly policyKey: string;
    /** Counts from 1 within a chain of retries; they share the id. */
    readonly retry: number;
    readonly retryId: string;
  };

  /** A tool call was started. */
  "tool/call": { readonly callId: ToolCallId; readonly name: string; readonly arguments: string };
  "tool/result": { readonly message: ToolMessage; readonly error?: ToolFailure };

  /** One edit of the agent's inbox. All of them together are the inbox. */
  "agent/inbox/spliced": {
    readonly target: "next-turn" | "next-step";
    readonly start: number;
    readonly removedCount?: number;
    readonly inserted: readonly UserMessage[];
    readonly outcome?: string;
  };

  /** Ends what a seeded session inherited. */
  "session/end-seed": { readonly inherited: true };
  "session/title": {
    readonly title: string;
    readonly messageSeqs: readonly SessionSeq[];
    readonly source: TitleSource;
  };
  "session/title-llm-request": {
    readonly messages: readonly ModelMessage[];
    readonly messageSeqs?: readonly SessionSeq[];
    /** The model that was asked. */
    readonly route?: { readonly provider: string; readonly model: string };
  };

  "image/offload": { readonly targets: readonly ImageOffloadTarget[] };
  "compaction/start": CompactionIdentity & { readonly turn: number | null };
  "compaction/summary": CompactionIdentity & SurfaceSpan & { readonly turn: number | null };
  "compaction/prune": SurfaceSpan;
  "compaction/end": CompactionIdentity & { readonly turn: number | null; readonly error?: unknown };

  "model/selection": {
    readonly provider: string;
    readonly model: string;
    readonly reasoningEffort?: ReasoningEffortId;
  };
  "plan/mode": { readonly active: boolean };
  "permission/preset": { readonly preset: string };
  "sandbox/mode": {
    readonly mode: "read-only" | "workspace-write" | "danger-full-access";
    /** "delegation" when a parent imposed it. */
    readonly source?: string;
  };
  "approval/policy": { readonly policy: string; readonly source?: string };
  "agent-preset/selected": { readonly agentPreset: string };
  "working-directory/change": { readonly cwd: string };
  "todo/write": { readonly todos: readonly { readonly status: string; readonly content: string }[] };
  "web/quorvane-search-llm-request": {
    readonly endpoint: string;
    readonly apiVersion: string;
    /** The Messages request as it was sent. The credential is in no part of this event. */
    readonly body: object;
  };
  "command/done": {
    readonly commandId: CommandId;
    readonly kind: "success" | "error";
    readonly text?: string;
    readonly sourceEventSeq?: SessionSeq;
  };
  "subagent/catalog": CatalogFact;

  "feedback/message-put": { readonly sessionId: SessionId; readonly item: MessageFeedback };
  "feedback/message-delete": { readonly sessionId: SessionId; readonly messageId: MessageId };
  "session-log-quorvane/delivery-accepted": {
    readonly sessionId: SessionId;
    readonly throughSeq: SessionSeq;
    readonly sessionFormatVersion?: number;
  };
}

/** Turns count from 1 in a session, steps from 1 in a turn. */
export interface StepPosition {
  readonly turn: number;
  readonly step: number;
}

/** How one model call ended: the stream keeps all that arrived. */
export interface Settlement extends StepPosition {
  readonly stream: readonly StreamRecord[];
}

/** The route of the latest requests. */
export interface RequestContext {
  readonly provider: string;
  /** In tokens. */
  readonly contextWindow?: number;
}

export type CancelCause =
  | { readonly kind: "user" | "parent" | "disposed" }
  | { readonly kind: "hook"; readonly reason: string }
  /** Only in logs that came from an older format. */
  | { readonly kind: "legacy" };

/** Readers accept kinds that they don't know. */
export type TurnEndReason =
  | { readonly kind: "completed" | "blocked" | "max-tokens" | "interrupted" }
  | { readonly kind: "aborted"; readonly reason: CancelCause }
  | { readonly kind: "error"; readonly error: LlmFailure }
  /** Only in what a fork inherits. */
  | { readonly kind: "forked" };

export interface ToolFailure {
  readonly name: string;
  readonly code: string;
  readonly message: string;
}

export type TitleSource =
  | { readonly kind: "user" | "fallback" }
  | { readonly kind: "provider"; readonly provider: string; readonly model?: unknown };

export interface ImageOffloadTarget {
  readonly seq: SessionSeq;
  /** Positions among the images of the message, ascending. */
  readonly imageIndexes: readonly number[];
}

export interface CompactionIdentity {
  readonly compactionId: string;
  readonly sourceCommandId?: CommandId;
}

/** The surface nodes that the next event replaces. */
export interface SurfaceSpan {
  readonly shadowedRange: { readonly start: SessionSeq; readonly end: SessionSeq };
  readonly shadowedSeqs: readonly SessionSeq[];
  readonly shadowedTokenCount: number;
}

export interface MessageFeedback {
  readonly messageId: MessageId;
  readonly rating: "positive" | "negative";
  readonly version: string;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly note?: string;
}
