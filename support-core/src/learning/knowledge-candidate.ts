/** Whether a customer who asks this has bought already. */
export type Stage = "presales" | "postsales" | "both";

/** A fact or phrasing that was learned, and that a person still has to confirm. */
export interface KnowledgeCandidate {
  /** The same for the same knowledge, whatever it was learned from. */
  key: string;
  layer: "policy" | "fact" | "phrasing";
  subject: { type: string; key: string };
  question: string;
  statement: string;
  category: string;
  /** From 0 to 1. */
  confidence: number;
  stage?: Stage;
  provenance: { source: string; ref: string; quote?: string; at: string };
  /** Why it can't go into the knowledge base by itself. */
  hold_reasons: string[];
  commitments: string[];
  /** Whether names, addresses and order numbers were taken out. */
  deidentified: boolean;
}

export interface CandidateInput {
  text: string;
  source: "human_reply" | "merchant_instruction";
  ref: string;
  at: string;
  question: string;
}
