import { scrubEmailAddresses, scrubInbound, type ApprovalInput } from "@plenvaro/contracts";
import { cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { outwardPartsOf } from "../../cards/index.ts";

export interface CardText {
  subject: string;
  draft?: string | undefined;
  channel?: string | undefined;
}

export interface SanitizedInput {
  fencedText: string;
  sanitizedPlain: string;
  sampleSummary: string;
}

const SUBJECT_LIMIT = 900;
const DRAFT_LIMIT = 600;
const SUMMARY_LIMIT = 160;

/** The words of a card's payload. */
export function extractAutonomyText(payload: unknown): string {
  if (!isRecord(payload)) return "";
  return [
    ...membersOf(payload, ["subject", "title", "text", "content", "reply", "message"]),
    ...membersOf(payload.body, ["subject", "text"]),
    ...membersOf(payload.after, ["text", "content", "reply"]),
  ]
    .filter((value) => typeof value === "string" && value !== "")
    .join("\n");
}

/** What is classified. Whatever else would leave, such as the figures of a change or a body in HTML, is the `draft`. */
export function cardTextOf({ title, payload }: Pick<ApprovalInput, "title" | "payload">): CardText {
  const { channel, body, after } = isRecord(payload) ? payload : {};
  const words = extractAutonomyText(payload);
  const texts = [...outwardPartsOf(payload), ...(typeof body === "string" ? [body] : [])];
  const unread = new Set(texts.filter((text) => !words.includes(text)));
  const draft = [...unread, ...(after === undefined ? [] : [JSON.stringify(after)])].join("\n");
  return { subject: `${title}\n${words}`, draft, channel: typeof channel === "string" ? channel : undefined };
}

export function sanitizeClassificationInput(text: CardText): SanitizedInput {
  const subject = sanitized(text.subject, SUBJECT_LIMIT);
  const draft = sanitized(text.draft ?? "", DRAFT_LIMIT);
  return {
    fencedText: EXTERNAL_FENCE.fencePayload({ channel: text.channel, subject, ...(draft !== "" && { draft }) }),
    sanitizedPlain: `${subject}\n${draft}`.trim(),
    sampleSummary: cutText(subject.replace(/\s+/g, " ").trim(), SUMMARY_LIMIT) || "(empty)",
  };
}

/** Uncut, and written so that no invisible character, wide letter or line break hides a cue. */
export function wholeTextOf({ subject, draft = "" }: CardText): string {
  return `${subject}\n${draft}`
    .normalize("NFKC")
    .replace(/\p{Cf}/gu, "")
    .replace(/\s+/g, " ");
}

/** Masked before it is cut: half a card number would no longer be recognised. */
function sanitized(text: string, limit: number): string {
  return EXTERNAL_FENCE.sanitizeText(scrubEmailAddresses(scrubInbound(text).text), limit);
}

function membersOf(value: unknown, names: readonly string[]): unknown[] {
  return isRecord(value) ? names.map((name) => value[name]) : [];
}
