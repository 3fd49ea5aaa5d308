import { checkContactDetails, checkEmojiAndGif, checkLinks, checkMarketingAndReviews } from "./content-checks.ts";
import { checkAttachments, checkLayout, checkSubjectAndThread } from "./form-checks.ts";
import type { AmazonDraft, AmazonViolation, Finding } from "./outbound-draft.ts";

export type AmazonVerdict = { ok: true; send_as_plain_text: true } | { ok: false; violations: AmazonViolation[] };

const CHECKS: readonly ((draft: AmazonDraft) => Finding[])[] = [
  checkLinks,
  checkEmojiAndGif,
  checkContactDetails,
  checkMarketingAndReviews,
  checkLayout,
  checkAttachments,
  checkSubjectAndThread,
];

/** Whether a reply keeps to the rules for messages to buyers. Amazon holds the seller's account to them. */
export function evaluateAmazonOutbound(profile: string, draft: AmazonDraft): AmazonVerdict {
  if (profile !== "amazon") throw new Error(`unknown guardrail profile: ${profile}`);
  const violations = CHECKS.flatMap((check) => check(draft)).flatMap((finding) => finding || []);
  return violations.length > 0 ? { ok: false, violations } : { ok: true, send_as_plain_text: true };
}

/** What the agent is told that wrote the draft. */
export function buildAmazonRewriteInstruction(violations: readonly AmazonViolation[]): string {
  return [
    "这封回信会经 Amazon 的中转地址进到买家的站内消息，下面几处不合规矩：",
    ...violations.map(({ detail, evidence }) => (evidence ? `- ${detail}（在「${evidence}」）` : `- ${detail}`)),
    "改掉这几处，再交一次完整的回信：只写纯文字，只答买家这次的问题，不留任何站外联系方式，也不提评价和促销。",
  ].join("\n");
}
