/*
 * Holds the names of the inbox's card kinds and payload forms, and tells from a card's payload
 * which sort it is.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { isRecord } from "@quorvane-ai/kiv-util-values";

export const RULE_CARD = "message_rule";
export const GMAIL_SPAM_CARD = "gmail_spam";

export const RULE_DRAFT_FORM = "message_rule_draft";
export const ASSISTANT_REPLY_FORM = "assistant_reply";

/** A reply that a rule or a person's assistant drafted, outside any run. */
export function isRuleDraftCard({ kind, payload }: ApprovalItem): boolean {
  // False for a payload that isn't a record, which then matches neither form.
  const form = isRecord(payload) && payload.form;
  return kind === "outbound_draft" && (form === RULE_DRAFT_FORM || form === ASSISTANT_REPLY_FORM);
}

/**
 * Goes by the form alone, whatever the card's kind.
 */
export function isNudgeCard({ payload }: ApprovalItem): boolean {
  return isRecord(payload) && payload.form === "follow_up_nudge";
}
