/** One numbered source that an answer may cite. */
export interface ChatSource {
  /** "K1" for a fact, "O1" for an order. */
  ref: string;
  text: string;
  /** Its page has changed, and nobody has looked at the fact since. */
  stale?: boolean;
}
