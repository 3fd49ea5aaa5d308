/** How far an action may go without a person. At "L1" a person decides everything. */
export type AutonomyLevel = "L1" | "L2" | "L3";

/** How a proposal was classified. */
export interface AutonomyTag {
  tag_key: string;
  confidence: number;
  risk_flagged: boolean;
  risk_reason?: string;
  classifier_source?: string;
  l1?: string;
  l2?: string;
  l3?: string;
}

/** What the record of earlier decisions says about proposals of this tag. */
export interface AutonomyGate {
  auto_approved: boolean;
  confidence: number;
  min_confidence: number;
}
