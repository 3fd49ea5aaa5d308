import type { GateOrderContext } from "./autonomy-verdict.ts";

export interface OrderContextVerdict {
  pass: boolean;
  reason?: "order_needs_verification" | "order_ambiguous" | "order_context_missing";
  /** The reply may only ask who is writing. */
  verification_request?: true;
  /** The reply may only ask which order is meant. */
  ask_only?: true;
  evidence: { order_lookup_status: string };
}

/** Whether a reply about an order knows enough of it. */
export function judgeOrderContext(order_shaped: boolean, order_context: GateOrderContext): OrderContextVerdict {
  const { lookup_status, require_order_context, verification_request_ok, needs_disambiguation, ask_only_ok } =
    order_context;
  const evidence = { order_lookup_status: lookup_status };
  if (!require_order_context || !order_shaped || lookup_status === "not_applicable") return { pass: true, evidence };
  if (lookup_status === "needs_verification") {
    return verification_request_ok
      ? { pass: true, verification_request: true, evidence }
      : { pass: false, reason: "order_needs_verification", evidence };
  }
  if (lookup_status === "matched" && !needs_disambiguation) return { pass: true, evidence };
  if (lookup_status === "matched" || lookup_status === "not_found_for_reference") {
    if (ask_only_ok) return { pass: true, ask_only: true, evidence };
  }
  const reason = lookup_status === "matched" ? "order_ambiguous" : "order_context_missing";
  return { pass: false, reason, evidence };
}
