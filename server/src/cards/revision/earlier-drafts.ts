import type { ApprovalItem, JsonObject } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";

/** Begins the feedback of a rewrite that no person asked for. */
export const AUTOMATIC_FEEDBACK = "（系统自动）";

/** The body of the card's oldest draft that a person had written again. Nothing when nobody did. */
export function firstRefusedDraftOf({ payload }: Pick<ApprovalItem, "payload">): JsonObject | undefined {
  const { rewritten_from, earlier } = membersOf(payload);
  const newestFirst = [rewritten_from, ...(Array.isArray(earlier) ? earlier : [])].map(membersOf);
  const refused = newestFirst.findLast(({ feedback }) => textOf(feedback)?.startsWith(AUTOMATIC_FEEDBACK) === false);
  return refused && { subject: refused.subject, text: refused.text };
}
