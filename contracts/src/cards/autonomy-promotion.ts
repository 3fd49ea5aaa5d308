import { recordOf, textOf } from "../text/lenient.ts";

/** Both the kind of the card and the `form` of its payload. */
export const AUTONOMY_PROMOTION_CARD_KIND = "autonomy_promotion";

/** Proposes that an agent do one kind of work on its own. */
export interface AutonomyPromotionPayload {
  form: typeof AUTONOMY_PROMOTION_CARD_KIND;
  /** The autonomy tag to promote. */
  tag_key: string;
  /** The track record behind the proposal. */
  stats: object;
}

export function isAutonomyPromotionPayload(payload: unknown): payload is AutonomyPromotionPayload {
  const { form, tag_key, stats } = recordOf(payload);
  return form === AUTONOMY_PROMOTION_CARD_KIND && textOf(tag_key) !== "" && typeof stats === "object" && stats !== null;
}
