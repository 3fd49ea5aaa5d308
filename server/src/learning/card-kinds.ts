import type { ApprovalItem } from "@plenvaro/contracts";
import { isRecord } from "@quorvane-ai/kiv-util-values";

export const LESSON_CARD = "skill_lesson";
export const PROMOTION_CARD = "skill_promotion";
export const KNOWLEDGE_CARD = "knowledge_update";

/** The catalogue raises cards of this kind too, for its own entries. */
export function isPromotionCard({ kind, payload }: ApprovalItem): boolean {
  return kind === PROMOTION_CARD && isRecord(payload) && payload.form === PROMOTION_CARD;
}
