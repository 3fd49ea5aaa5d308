import type { ApprovalItem } from "@plenvaro/contracts";
import type { DataSourceId } from "./data-sources.ts";
import type { AdsSection } from "./sections/ads.ts";
import type { DesignSection } from "./sections/design.ts";
import type { KolSection } from "./sections/kol.ts";
import type { PrSection } from "./sections/pr.ts";
import type { SearchSection } from "./sections/search.ts";
import type { SeoSection } from "./sections/seo.ts";
import type { ShopAppSections } from "./sections/shop-apps.ts";
import type { SiteSection } from "./sections/site.ts";
import type { SocialSection } from "./sections/social.ts";
import type { DataSourceStatus } from "./source-status.ts";

/** Amounts are in the shop's currency. */
export interface DeckOrder {
  id: string;
  /** The number that people know it by: "#1001". */
  name?: string;
  created_at: string;
  total_price: number;
  currency?: string;
  refunded_amount?: number;
  financial_status?: string;
  fulfillment_status?: string;
  email?: string;
  landing_site?: string;
  referring_site?: string;
}

/** What the features hand in, each under its own name. A section that is absent reads as empty. */
export interface ContextSections extends ShopAppSections {
  orders?: readonly DeckOrder[];
  ads?: AdsSection;
  design?: DesignSection;
  kol?: KolSection;
  pr?: PrSection;
  search?: SearchSection;
  seo?: SeoSection;
  site?: SiteSection;
  social?: SocialSection;
}

/** All that one position's figures are computed from. It holds only what the position may read. */
export interface QueryContext extends ContextSections {
  role_id: string;
  /** The only clock of the library, as ISO time. */
  now: string;
  /** Minutes east of UTC. */
  tz_offset_minutes: number;
  base_currency: string;
  /** A source that is not listed is not connected. */
  sources: readonly DataSourceStatus[];
  /** The position's cards: the open ones, and the ended ones as far back as the windows reach. */
  approvals: readonly ApprovalItem[];
}

export function isConnected({ sources }: Pick<QueryContext, "sources">, source: DataSourceId): boolean {
  return sources.some(({ id, connected }) => id === source && connected);
}
