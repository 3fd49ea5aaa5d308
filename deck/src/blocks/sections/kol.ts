export interface KolSection {
  /** Collaborations by stage, over all channels. */
  funnel: readonly FunnelBucket[];
  funnel_by_channel?: Readonly<Partial<Record<string, readonly FunnelBucket[]>>>;
  /** The same with each creator counted once, on however many channels. */
  funnel_people?: readonly FunnelBucket[];
  attribution?: readonly KolAttribution[];
  retro?: readonly KolRetroRow[];
}

export interface FunnelBucket {
  stage: string;
  label: string;
  count: number;
}

/** What a creator's tracking links have brought, since the first. */
export interface KolAttribution {
  display_name: string;
  channel: string;
  clicks?: number;
  orders: number;
  revenue: number;
  /** The brand's base currency when absent. */
  currency?: string;
}

/** Money out and money in. */
export interface KolRetro {
  spent: number;
  revenue: number;
  currency: string;
  verdict: "worth" | "not_yet" | "unknown";
}

export interface KolRetroRow extends KolRetro {
  display_name: string;
  channel: string;
  clicks?: number;
  orders?: number;
}
