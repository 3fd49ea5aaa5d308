import type { Agent } from "@quorvane-ai/kiv-agent";
import { type Brand, brandString, type ToolCallId } from "@quorvane-ai/kiv-brand";
import type { EscalationReason, SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";

export type ApprovalRequestId = Brand<string, "ApprovalRequestId">;
export const ApprovalRequestId = (text: string): ApprovalRequestId => brandString(text);

/** A call wants to run in another sandbox mode than its session's. */
export interface ApprovalRequest {
  readonly id: ApprovalRequestId;
  readonly agent?: Agent;
  readonly callId: ToolCallId;
  readonly toolName: string;
  readonly arguments: JsonObject;
  readonly sandboxMode: SandboxMode;
  /** Why, in the model's words. */
  readonly reason: string;
  /** The whole request in a sentence, for people. */
  readonly displayReason: EscalationReason;
  /** Fires when nobody needs the answer any more. */
  readonly signal?: AbortSignal;
}

export type ApprovalAnswer = "allowed-once" | "rejected" | "cancelled";
