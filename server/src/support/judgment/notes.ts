import type { SupportBoundary } from "@plenvaro/support-core/packs";

/** What becomes of a customer's mail. */
export type SupportAction = "auto_reply" | "boundary_question" | "handoff" | "pending_review";

/** Why a mail is where it is, for the people of the support desk. */
export function noteOf(
  action: SupportAction,
  { escalate }: { escalate: boolean },
  boundary: Pick<SupportBoundary, "label"> | undefined,
  sla: { first_response_breached: boolean },
): string {
  if (action === "handoff") {
    return sla.first_response_breached
      ? "这封信超过了首次回复的时限，而且要人来处理。"
      : "这封信要人来处理，AI 已经把材料准备好了。";
  }
  if (action === "boundary_question") {
    return boundary
      ? `第一次遇到与「${boundary.label}」有关的场景，定一个答案，以后就不用再问。`
      : "有一条业务边界还没有答案，AI 这次不自作主张。";
  }
  if (action === "pending_review") {
    return escalate ? "这封回信里有需要你确认的地方，AI 不自己发。" : "AI 拟好了一版回信，等你点头再发。";
  }
  return "AI 按已确认的口径自己回了这一封。";
}
