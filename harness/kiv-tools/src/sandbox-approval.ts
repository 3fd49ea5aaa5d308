import { escalationDisplayReason, isSandboxMode, validateEscalationArgs } from "@quorvane-ai/kiv-sandbox-policy";
import type { Context } from "@quorvane-ai/trellon";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { type ApprovalAnswer, type ApprovalRequest, ApprovalRequestId } from "./approval-request.ts";
import type { PendingCall } from "./pending-call.ts";
import type { ToolDefinition } from "./tool-definition.ts";
import { ToolRefusedError } from "./tool-errors.ts";

/**
 * Asks for approval when a call wants another sandbox mode than its session's, and its tool can use that. Only with the
 * approval, the execution has that mode. Every other call runs in the session's mode, unasked.
 */
export async function approveSandboxMode(
  ctx: Context,
  { execution, carrier }: PendingCall,
  definition: ToolDefinition,
): Promise<void> {
  const { sandbox_permissions: mode, justification } = execution.arguments;
  if (!isSandboxMode(mode) || !definition.checkEscalation) return;
  const { agent, name, callId, signal } = execution;
  // Without a policy nobody knows what the session allows, so the mode counts as another one.
  if (ctx.get("sandboxPolicy")?.resolve({ session: agent?.session }).mode === mode) return;
  const reason = typeof justification === "string" ? justification : undefined;
  validateEscalationArgs(mode, reason);
  const escalated = { ...execution, sandboxMode: mode };
  await waitFor(
    Promise.try(() => definition.checkEscalation?.(execution.arguments, escalated)),
    signal,
  );

  const request: ApprovalRequest = {
    id: ApprovalRequestId(randomUUID()),
    ...(agent && { agent }),
    callId,
    toolName: name,
    arguments: execution.arguments,
    sandboxMode: mode,
    reason: reason ?? "",
    displayReason: escalationDisplayReason(mode, reason ?? ""),
    signal,
  };
  const nobodyAnswers = async (): Promise<ApprovalAnswer> => "rejected";
  const answer = await waitFor(
    Promise.try(() => ctx.waterfall(carrier, "approval/request", request, nobodyAnswers)),
    signal,
  );
  if (answer === "cancelled") {
    throw new ToolRefusedError(`the request to run "${name}" in sandbox mode "${mode}" was cancelled`, {
      code: "APPROVAL_CANCELLED",
    });
  }
  // A handler may be plain JavaScript: what isn't exactly this is no approval.
  if (answer !== "allowed-once") {
    throw new ToolRefusedError(`running "${name}" in sandbox mode "${mode}" was not approved`, {
      code: "APPROVAL_REJECTED",
    });
  }
  execution.sandboxMode = mode;
}
