/*
 * Checks a reply against the Amazon rules for outgoing messages if a recipient has a marketplace
 * relay address, and turns violations into a request to rewrite. Without such a recipient, or with
 * a passing verdict, the result is undefined, and `guardDraft` goes on to its own checks.
 */
import {
  buildAmazonRewriteInstruction,
  evaluateAmazonOutbound,
  isMarketplaceRelayAddress,
} from "@plenvaro/support-core/mail";
import type { DraftSentBack, GuardedDraft } from "../../runs/run-part.ts";

const MOST_CODES_NAMED = 3;

type ReplyToCheck = Pick<GuardedDraft, "recipients" | "subject" | "body"> & Partial<Pick<GuardedDraft, "files">>;

/** Sends a reply back that breaks the rules for messages to buyers. Nothing for any other recipient. */
export function amazonDraftGuard({ recipients, subject, body, files = [] }: ReplyToCheck): DraftSentBack | undefined {
  const to_address = recipients.find(isMarketplaceRelayAddress);
  if (to_address === undefined) return undefined;
  const attachments = files.map(({ name, mime, size }) => ({ filename: name, content_type: mime, size_bytes: size }));
  const draft = { to_address, subject, body_text: body, attachments, is_reply_to_buyer_thread: true };
  const verdict = evaluateAmazonOutbound("amazon", draft);
  if (verdict.ok) return undefined;
  // The cap holds for the note alone: with five violations it names three codes, while the
  // instruction is built from all five.
  const codes = verdict.violations.slice(0, MOST_CODES_NAMED).map(({ code }) => code);
  return {
    action: "rewrite",
    rewrite_instruction: buildAmazonRewriteInstruction(verdict.violations),
    note: `这一版回信不符合 Amazon 站内信规矩（${codes.join("、")}），已打回重写。`,
    gate_context: [],
  };
}
