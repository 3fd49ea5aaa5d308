/** What the check of a text that leaves the house found. */
export interface OutwardCheck {
  status: "flagged" | "clean" | "confirmed";
  hits: OutwardHit[];
  at?: string;
  /** The text had been written again after an earlier check. */
  regenerated?: boolean;
  confirmed_by?: string;
  confirmed_at?: string;
}

export interface OutwardHit {
  /** "duplicate", "commitment", or a kind of leak. */
  kind: string;
  quote: string;
  sentence?: string;
  message: string;
}
