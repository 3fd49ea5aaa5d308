export interface PrSection {
  mentions: readonly DeckMention[];
  /** The brand's own posts in other people's forums. */
  posts: readonly DeckExternalPost[];
  monitor?: MonitorSummary;
}

export interface DeckMention {
  /** The site or community in which it appeared. */
  origin: string;
  published_at: string;
  url?: string;
  title?: string;
  text?: string;
  status?: string;
  sentiment?: "negative" | "neutral" | "positive";
  /** What was being watched for: the brand itself when absent. */
  group?: string;
  competitor?: string;
}

export interface DeckExternalPost {
  venue: string;
  excerpt: string;
  status?: string;
  url?: string;
  published_at?: string;
  score?: number;
  replies?: number;
}

export interface MonitorSummary {
  /** The sources that are watched. */
  total: number;
  pulled_ever: boolean;
  /** How many of them failed in the last pull. */
  failed: number;
  failures: readonly { label: string }[];
}
