import { getVerticalPack, packWithContent, type Vertical, type VerticalPack } from "@plenvaro/support-core/packs";
import type { Brand } from "../../assembly/brand.ts";
import { profile } from "../../onboarding/profile/feature.ts";

/** What the brand sells. One that never said sells goods. */
export function verticalOf({ id, server }: Brand): Vertical {
  return server.shared(profile).of(id).brandProfile().vertical === "digital" ? "digital" : "goods";
}

/** With the brand's own texts. */
export function packOf(brand: Brand): VerticalPack {
  return packWithContent(getVerticalPack(verticalOf(brand)), brand.id);
}
