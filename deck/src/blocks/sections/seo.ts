/** From the latest reports of the SEO position. */
export interface SeoSection {
  /** What the visitors from organic search bought, by the page on which they landed, in the base currency. */
  page_revenue?: readonly { page: string; revenue: number; orders?: number; clicks?: number }[];
  /** The search terms that are most worth working on, best first. */
  picks?: readonly { query: string; suggestion: string; evidence: SeoEvidence }[];
}

export interface SeoEvidence {
  impressions?: number;
  clicks?: number;
  /** A fraction, not percent. */
  ctr?: number;
  position?: number;
  /** The change of clicks against the week before, in percent. */
  wow_pct?: number;
}
