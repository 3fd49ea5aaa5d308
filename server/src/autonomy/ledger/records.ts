import type { TagLevel } from "../tags/taxonomy.ts";

export const DEFAULT_AUTONOMY_PROMOTION_THRESHOLDS = {
  default_min_confidence: 0.85,
  default_daily_cap: 20,
  cooldown_days: 14,
  /** An approval that changed less than this share of the text is still a clean pass. */
  clean_edit_max_ratio: 0.1,
} as const;

/** One tag of one role in one brand. */
export interface TagRef {
  workspace_id: string;
  role_id: string;
  tag_key: string;
}

/** What the taxonomy says of a tag. A ceiling, once told, stays for good. */
export interface TagFacts extends TagRef {
  level?: TagLevel | undefined;
  hard_ceiling?: boolean | undefined;
}

export interface TagPolicy extends TagRef {
  level: TagLevel;
  hard_ceiling: boolean;
  /** Only the cards of a tag that is "promoted_auto" can do without a person. */
  state: "manual" | "promoted_auto" | "demoted" | "locked";
  min_confidence: number;
  daily_cap: number;
  cooldown_until?: string | undefined;
  promoted_at?: string;
  promoted_by?: string;
  promotion_card_id?: string | undefined;
  demoted_at?: string;
  /** Absent where the circuit breaker did it. */
  demoted_by?: string | undefined;
  demoted_reason?: string;
  locked_at?: string;
  locked_by?: string;
  updated_at: string;
}

export interface DecisionInput extends TagFacts {
  id?: string | undefined;
  l1_key: string;
  l2_key: string;
  l3_key: string;
  confidence: number;
  risk_flagged: boolean;
  risk_reason?: string | undefined;
  classifier_source: string;
  sample_summary?: string | undefined;
  card_id?: string | undefined;
  /** What the bus did with the card. */
  gate_decision: "auto_approved" | "needs_person";
  gate_block_reason?: string | undefined;
  created_at: string;
}

export type HumanOutcome = "pending" | "clean_human_pass" | "edited_major" | "rejected" | "expired";

/** One classified card, and what became of it. */
export interface TagDecision extends Omit<DecisionInput, "level" | "hard_ceiling"> {
  id: string;
  human_outcome: HumanOutcome;
  edit_ratio?: number;
  /** "negative": somebody reported that it turned out badly. */
  external_outcome: "pending" | "negative";
  external_note?: string;
  external_at?: string;
  decided_at?: string;
}

export interface TagStats {
  total_samples: number;
  clean_passes: number;
  pass_rate: number;
  external_negatives: number;
}

export function isCoolingDown({ cooldown_until }: TagPolicy, now: string): boolean {
  return cooldown_until !== undefined && Date.parse(now) < Date.parse(cooldown_until);
}
