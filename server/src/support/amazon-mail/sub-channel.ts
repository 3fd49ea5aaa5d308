/*
 * Sorts a received mail by what the detection makes of its sender, text and authentication
 * results. The type of message found then decides, through a fixed table, whether a person must
 * look and whether a draft is written.
 */
import type { SubChannel, SubChannelHints } from "@plenvaro/channels/email";
import {
  AMAZON_MESSAGE_ACTIONS,
  buildAmazonChannelMeta,
  describeAmazonDetection,
  detectAmazonChannel,
} from "@plenvaro/support-core/mail";

/** Tells what Amazon relays or writes, and what only poses as that. The flags travel along: phishing gets no draft. */
export function classifyAmazonSubChannel(hints: SubChannelHints, at: string): SubChannel | undefined {
  const detection = detectAmazonChannel({
    from_email: hints.from_email,
    from_name: hints.from_name ?? null,
    reply_to_email: hints.reply_to_email ?? null,
    subject: hints.subject,
    body_text: hints.body_text ?? null,
    body_html: hints.body_html ?? null,
    authentication_results: hints.authentication_results ?? null,
    in_reply_to_message_id: hints.in_reply_to_message_id ?? null,
  });
  // No detection means that this classifier has no sub-channel to give.
  if (!detection) return undefined;
  const { needs_human_review, generates_draft } = AMAZON_MESSAGE_ACTIONS[detection.message_type];
  const summary = describeAmazonDetection(detection);
  // `meta` carries the review flag whether true or false, while the outer one is present only when
  // true.
  return {
    channel: "amazon",
    meta: { ...buildAmazonChannelMeta(detection, at), summary, needs_human_review, generates_draft },
    ...(needs_human_review && { needs_human_review }),
  };
}
