/*
 * Turns a vision model's free-form reply into a review with a fixed shape. The JSON is cut out of
 * the reply, parsed, and then normalized member by member. Only a reply without parsable JSON is
 * an error; members of the wrong type are dropped or replaced, so a partly filled answer still
 * yields a review.
 */
import { cutText, recordOf } from "@plenvaro/contracts/text";

const MIN_USABLE_CONFIDENCE = 0.5;
const SUMMARY_CHARS = 1000;
/**
 * Takes the first fenced block, with or without the "json" label. If the fence is never closed,
 * nothing matches and the whole reply is searched.
 */
const FENCED = /```(?:json)?([\s\S]*?)```/i;

export interface VisionSource {
  provider: string;
  model: string;
}

/** What a model saw in a customer's picture. */
export interface VisionReview extends VisionSource {
  status: "reviewed" | "low_confidence";
  reviewedAt: string;
  summary?: string;
  observedEvidence?: string[];
  missingEvidence?: string[];
  confidence: number;
  limitations?: string[];
}

/** A reply without readable JSON throws: the picture then counts as not looked at. */
export function parseVisionReply(reply: string, source: VisionSource, reviewedAt: string): VisionReview {
  const written = extractJsonObject(reply);
  let payload: unknown;
  try {
    payload = JSON.parse(written);
  } catch (error) {
    throw new Error("Vision response held a JSON object that can't be parsed", { cause: error });
  }
  return normalizeVisionReview(payload, source, reviewedAt);
}

/**
 * Keeps everything from the first "{" to the last "}", so nested objects stay whole: `Sure:
 * {"a":{"b":1}} ok` gives `{"a":{"b":1}}`.
 */
export function extractJsonObject(reply: string): string {
  const written = FENCED.exec(reply)?.[1] ?? reply;
  const [start, end] = [written.indexOf("{"), written.lastIndexOf("}")];
  if (start < 0 || end < start) throw new Error("Vision response did not contain a JSON object");
  return written.slice(start, end + 1);
}

export function normalizeVisionReview(
  payload: unknown,
  { provider, model }: VisionSource,
  reviewedAt: string,
): VisionReview {
  const said = recordOf(payload);
  const confidence = clampConfidence(said.confidence);
  const summary = typeof said.summary === "string" ? cutText(said.summary.trim(), SUMMARY_CHARS) : "";
  const [observedEvidence, missingEvidence, limitations] = [
    stringArray(said.observedEvidence),
    stringArray(said.missingEvidence),
    stringArray(said.limitations),
  ];
  // Confidence alone isn't enough: 0.9 with neither a summary nor observed evidence is
  // "low_confidence". Exactly 0.5 is high enough.
  const isUsable = confidence >= MIN_USABLE_CONFIDENCE && (summary !== "" || observedEvidence.length > 0);
  return {
    status: isUsable ? "reviewed" : "low_confidence",
    provider,
    model,
    reviewedAt,
    ...(summary && { summary }),
    ...(observedEvidence.length > 0 && { observedEvidence }),
    ...(missingEvidence.length > 0 && { missingEvidence }),
    confidence,
    ...(limitations.length > 0 && { limitations }),
  };
}

/** Confidences lie between 0 and 1. What is no number vouches for nothing. */
function clampConfidence(value: unknown): number {
  // NaN has to be caught here, since `Math.min` and `Math.max` would pass it on. 1.7 becomes 1,
  // and the string "0.8" becomes 0.
  return typeof value === "number" && !Number.isNaN(value) ? Math.min(1, Math.max(0, value)) : 0;
}

function stringArray(value: unknown): string[] {
  const items = Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];
  return items.map((item) => item.trim()).filter((item) => item !== "");
}
