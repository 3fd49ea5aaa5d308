import type { BrandFacts } from "./facts.ts";
import type { Sells } from "./sells.ts";

export interface MarketEvidence {
  url: string;
  locator: string;
  quote?: string;
}

/** Where a brand's markets came from. What a person chose, no other source replaces. */
export interface MarketsSource {
  from: "human" | "amazon" | "site" | "store";
  at: string;
  evidence?: MarketEvidence[];
  note?: string;
}

export interface Markets {
  /** Two-letter country codes. */
  markets?: string[];
  markets_source?: MarketsSource;
}

/** The organisation that a brand is attached to. A brand without one keeps these in its profile. */
export interface CompanyRecord {
  legal_name?: string;
  domain?: string;
  discoverable?: boolean;
  postal_address?: string;
}

/** What a brand sells, where, and the facts that its agents quote. Every field is present only when it is set. */
export interface Profile extends Sells, Markets, BrandFacts {
  storefront_platform?: string;
  /** By market code. */
  market_languages?: Record<string, string>;
  /** The company's. */
  postal_address?: string;
}

export interface StoredProfile extends Profile, CompanyRecord {
  /** When the profile was created. */
  set_at: string;
  /** An added brand whose owner still has to fill the profile in. */
  provisional?: boolean;
  /** The former single field for `vertical` and `digital_kind`. */
  offering?: string;
  shopify_domain?: string;
}

/** The record without its members that are undefined. */
export function present<Fields extends object>(record: Fields): Fields {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Fields;
}
