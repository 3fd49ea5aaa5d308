/*
 * Translates whatever a prompt's delivery failed with into one RemoteError and throws it, so
 * control never returns to the caller. The checks run in a fixed order: a cancelled signal first,
 * then attachment and image faults, then the code of a SubagentError. What none of these match
 * becomes a general internal failure. The first failure goes along as the cause in each case.
 */
import { AttachmentError } from "@quorvane-ai/kiv-attachment";
import { RemoteError } from "@quorvane-ai/kiv-rendix-protocol";
import type { SessionId } from "@quorvane-ai/kiv-session";
import { SubagentError } from "./errors.ts";

declare module "@quorvane-ai/kiv-rendix-protocol" {
  interface RemoteErrorDetails {
    "subagent/attachment-invalid": { reason: string };
    "subagent/not-resumable": { childSessionId: string };
    "subagent/unauthorized": { childSessionId: string };
    "subagent/delivery-unavailable": { childSessionId: string };
  }
}

/** Turns the failure of a person's prompt to a child into what a remote client may be told. */
export function rejectPrompt(cause: unknown, childSessionId: SessionId, signal: AbortSignal): never {
  const options = { cause };
  // An aborted signal outranks the cause: a NOT_RESUMABLE that comes after the abort is still told
  // as a cancellation.
  if (signal.aborted) throw new RemoteError("gateway/cancelled", "subagent prompt was cancelled", {}, options);
  // Errors of other classes get no code here, so they reach the default even if they carry a code
  // of the same text.
  const code = cause instanceof SubagentError ? cause.code : undefined;
  if (cause instanceof AttachmentError || code === "MODEL_DOES_NOT_SUPPORT_IMAGES") {
    // This is the one answer that passes on the failure's own message and code; the others use
    // fixed texts.
    const { message, code: reason } = cause as AttachmentError | SubagentError;
    throw new RemoteError("subagent/attachment-invalid", message, { reason }, options);
  }
  const details = { childSessionId };
  switch (code) {
    case "NOT_RESUMABLE":
      throw new RemoteError("subagent/not-resumable", "subagent cannot be resumed", details, options);
    case "UNAUTHORIZED": {
      const message = "subagent membership in the active tree could not be verified";
      throw new RemoteError("subagent/unauthorized", message, details, options);
    }
    case "DRAINING":
    case "ACTIVATION_CLOSING":
    case "ACTIVATION_LIMIT_REACHED":
    case "CONTINUATION_UNAVAILABLE":
    case "PERSISTENCE_UNAVAILABLE": {
      const message = "subagent follow-up is temporarily unavailable";
      throw new RemoteError("subagent/delivery-unavailable", message, details, options);
    }
    default:
      throw new RemoteError("gateway/internal", "subagent prompt failed", {}, options);
  }
}
