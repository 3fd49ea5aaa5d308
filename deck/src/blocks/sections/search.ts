export interface SearchSection {
  gsc?: GscReading;
  ga4?: Ga4Reading;
}

export interface GscReading {
  /** Connected, but nobody has said which site to read. */
  needs_pick?: boolean;
  /** What went wrong with the last reading. */
  note?: string;
  queries: readonly GscRow[];
  pages: readonly GscRow[];
}

export interface GscRow {
  /** The search term, or the page's address. */
  key: string;
  clicks: number;
  impressions: number;
  /** A fraction, not percent. */
  ctr: number;
  position: number;
}

export interface Ga4Reading {
  needs_pick?: boolean;
  note?: string;
  currency?: string;
  current?: Ga4Totals;
  previous?: Ga4Totals;
}

export interface Ga4Totals {
  active_users: number;
  sessions: number;
  purchases: number;
  revenue: number;
}
