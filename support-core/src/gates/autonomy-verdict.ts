import type { Vertical } from "../packs/vertical-pack.ts";

/** What a reply is judged by before it may leave without a person. */
export interface GateInput {
  vertical?: Vertical;
  channel: "email" | "chat";
  /** `source` is "none" when no classifier judged the case. */
  classification: { source: string; intent?: string; category?: string; risk_level?: string };
  inbound_text: string;
  /** Words of the fixed risk list, never the customer's own. */
  risk_terms: readonly string[];
  draft: { generated_by: string; missing_info: readonly string[]; version_no?: number; model?: string };
  order_context?: GateOrderContext;
}

export interface GateOrderContext {
  lookup_status: string;
  require_order_context: boolean;
  verification_request_ok: boolean;
  needs_disambiguation: boolean;
  ask_only_ok: boolean;
}

export type GateId = "l3_denylist" | "draft_origin" | "order_context";

export interface GateResult {
  gate: GateId;
  /** Whatever isn't "pass" stops the reply. */
  status: "pass" | "fail" | "gate_error";
  reason?: string;
  ruleset_hash: string;
  evidence: Record<string, unknown>;
}

export interface AutonomyVerdict {
  autonomous: boolean;
  results: GateResult[];
  blocking_gate?: GateId;
  ruleset_hash: string;
}
