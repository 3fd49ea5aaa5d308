import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { BrandGrounder, GroundingSlots } from "./grounder.ts";

/** Gives every writer of a draft the brand's facts, and keeps on the card which of them it used. */
export const grounding: Feature<BrandGrounder, GroundingSlots> = defineFeature({
  name: "grounding",
  start: (): GroundingSlots => ({}),
  async install(brand): Promise<BrandGrounder> {
    return (await import("./grounder.ts")).createGrounder(brand, brand.server.shared(grounding));
  },
  cards: { grounder: (module) => module },
  listeners: { "approval.decided": (module, { subject }) => subject && module.noteEdit(subject.id) },
});
