// What other features may import, besides `feature.ts`.
export { attachCoGeneratedZhToPayload, extractEmbeddedZhSlots, ZH_SLOTS_REQUEST } from "./co-generated.ts";
