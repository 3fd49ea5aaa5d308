import type { GatewayPolicy } from "@plenvaro/model-gateway";
import type { RateCard } from "../prices/rate-card.ts";
import type { Subscription } from "../subscription/subscription.ts";
import type { SourceProviders } from "./providers.ts";
import type { Selection } from "./selection.ts";

/** What a brand's gateway runs on at one moment. */
export interface Setup {
  selection: Selection;
  policy: GatewayPolicy;
  providers: SourceProviders;
  subscription: Subscription;
  /** Read anew each time. Nothing without a cloud source. */
  rateCard: () => RateCard | undefined;
}
