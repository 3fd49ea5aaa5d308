import type { AutonomyVerdict } from "@plenvaro/support-core/gates";

/** A reply that a run wants to propose. */
export interface DraftToJudge {
  channel: "email" | "chat";
  /** That of the conversation, else the matter's id. */
  thread_id: string;
  inbound_text: string;
  reply_text: string;
  generated_by: "ai";
  /** What the customer or our records have said already, such as a tracking number. */
  known_text?: string | undefined;
  /** How often this draft was sent back already. */
  rewrites?: number | undefined;
}

export interface DraftJudgment {
  /** "rewrite": the draft goes back to its writer with `instruction`, and there is no card. */
  action: "propose" | "rewrite";
  instruction?: string;
  /** It travels with the proposal. One that isn't autonomous keeps the card from passing without a person. */
  verdict: AutonomyVerdict;
  /** Codes of what keeps it from that, apart from the gates. */
  findings: string[];
  /** For the person who decides. */
  note: string;
}
