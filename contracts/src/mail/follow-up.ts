import { recordOf } from "../text/lenient.ts";

/** The `form` of a card's payload that drafts a reminder to somebody who hasn't answered. */
export const FOLLOW_UP_NUDGE_FORM = "follow_up_nudge";

export function isFollowUpNudgePayload(payload: unknown): boolean {
  return recordOf(payload).form === FOLLOW_UP_NUDGE_FORM;
}
