export const ADS_PLATFORMS = ["meta", "google", "tiktok", "x"] as const;
export type AdsPlatform = (typeof ADS_PLATFORMS)[number];

export interface AdsSection {
  campaigns: readonly DeckCampaign[];
  /** What was spent and earned, by platform and day. */
  daily?: readonly AdsDay[];
  pixels?: readonly PixelEvent[];
  /** Of the ad accounts; the brand's base currency when absent. */
  currency?: string;
  break_even?: BreakEven;
  /** The figures that the break-even line was worked out from, by field. */
  break_even_calc?: { inputs: Readonly<Record<string, number>> };
  fatigue?: readonly CreativeFatigue[];
  landing?: readonly LandingClaim[];
}

export interface DeckCampaign {
  name: string;
  platform: AdsPlatform;
  /** "active" while it runs. */
  status: string;
  daily_budget?: number;
  /** Today's figures. */
  metrics?: { spend?: number; roas?: number; impressions?: number; clicks?: number; conversions?: number };
}

export interface AdsDay {
  platform: AdsPlatform;
  /** The brand's calendar date, YYYY-MM-DD. */
  date: string;
  spend: number;
  revenue?: number;
  impressions?: number;
  clicks?: number;
}

export interface PixelEvent {
  platform: AdsPlatform;
  event_name: string;
  status: string;
  count_24h?: number;
  last_fired_at?: string;
  /** The platform's own words. */
  note?: string;
}

export interface BreakEven {
  /** The ROAS at which the gross margin pays for the ads. Absent until somebody fills in the margin. */
  break_even_roas?: number;
  /** The ROAS below which a campaign is stopped automatically. */
  fixed_line: number;
  /** Explains the line. */
  note: string;
  /** Where the margin is filled in. */
  fill_url?: string;
}

export interface CreativeFatigue {
  platform: AdsPlatform;
  name: string;
  signals: readonly string[];
}

/** Whether the page behind an ad says what the ad promises. */
export interface LandingClaim {
  platform: AdsPlatform;
  url: string;
  claim: string;
  verdict: string;
}
