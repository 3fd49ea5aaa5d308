/** A decision that only the merchant can take. It is asked once, and holds from then on. */
export interface SupportBoundary {
  /** Such as "policy.refund_window". */
  id: string;
  label: string;
  question: string;
  options: readonly { id: string; label: string; value: Readonly<Record<string, unknown>> }[];
  /** Only an enforced one is ever asked about. */
  wiring: "enforced" | "informational";
  applies_when: {
    intents?: readonly string[];
    risk_terms?: readonly string[];
    change_kinds?: readonly string[];
    l3_categories?: readonly string[];
  };
}

export type BoundaryAnswer =
  | { kind: "decline" }
  | { kind: "option"; option_id: string }
  | { kind: "text"; text: string };

/** What the merchant decided about one boundary. */
export interface AnsweredPolicy {
  boundary_id: string;
  option_id?: string;
  value: Record<string, unknown>;
  /** "<label>：<answer>". */
  statement: string;
  /** A person's id, or "import". */
  answered_by: string;
  answered_at: string;
  source: string;
  approval_item_id?: string;
}
