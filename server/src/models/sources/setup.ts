import type { GatewayPolicy } from "@plenvaro/model-gateway";
import type { Subscription } from "../subscription/subscription.ts";
import type { SourceProviders } from "./providers.ts";
import type { Selection } from "./selection.ts";

/** What a brand's gateway runs on at one moment. */
export interface Setup {
  selection: Selection;
  policy: GatewayPolicy;
  providers: SourceProviders;
  subscription: Subscription;
}
