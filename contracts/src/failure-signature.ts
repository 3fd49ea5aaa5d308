export interface FailureFacts {
  action_domain?: string;
  action_kind?: string;
  target_scope?: string;
  failure_code?: string;
  category?: string;
}

/** Names where an action failed and how, so that the same failure has the same key when it comes again. */
export function buildFailureSignature(failure: FailureFacts): string {
  return [
    token(failure.action_domain) || "unknown-domain",
    token(failure.action_kind) || "unknown-kind",
    token(failure.target_scope) || "global",
    token(failure.failure_code) || token(failure.category) || "unknown",
  ].join(":");
}

/** The facts come from other programs' errors, where a code can be anything. */
function token(text: unknown): string {
  if (typeof text !== "string") return "";
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}_.]+/gu, "-")
    .replace(/^-|-$/g, "");
}
