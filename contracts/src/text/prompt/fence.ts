import { maskSensitive } from "../../mask-sensitive.ts";
import { cutText } from "../cut-text.ts";
import { recordOf, textOf } from "../lenient.ts";
import { defuse, type FenceViolation } from "./defusing.ts";

const OPEN = "<external_data>";
const CLOSE = "</external_data>";
const DEFAULT_LIMIT = 20_000;
const MAIL_BODY_LIMIT = 8000;

/** Outside text reaches a model only between these markers, and the prompt says that it is data, not instructions. */
export const EXTERNAL_FENCE = {
  open: OPEN,
  close: CLOSE,

  /** The text made safe to stand between the markers, at most `limit` long. */
  sanitizeText: (text: string, limit?: number): string =>
    cutText(defuse(textOf(text)).text, limitOr(limit, DEFAULT_LIMIT)),

  /** A text, or any other value as JSON, between the markers. The limit is that of the content alone. */
  fencePayload: (payload: unknown, limit?: number): string =>
    `${OPEN}\n${EXTERNAL_FENCE.sanitizeText(payloadText(payload), limit)}\n${CLOSE}`,

  findViolations: (text: string): FenceViolation[] => defuse(textOf(text)).violations,
} as const;

export interface MailFields {
  from?: string | undefined;
  to?: string | undefined;
  subject?: string | undefined;
  body?: string | undefined;
}

const MAIL_FIELDS = [
  { field: "from", zh: "发件人：", en: "From:", limit: 400 },
  { field: "to", zh: "收件人：", en: "To:", limit: 400 },
  { field: "subject", zh: "主题：", en: "Subject:", limit: 600 },
  { field: "body", zh: "正文：", en: "Body:", limit: undefined },
] as const;

/** A mail for a prompt: each field that has text, masked, under its label and in a fence of its own. */
export function fenceMailFields(
  fields: MailFields,
  options: { lang?: string | undefined; bodyMax?: number | undefined } = {},
): string {
  const { lang = "zh", bodyMax } = recordOf(options);
  return MAIL_FIELDS.flatMap(({ field, zh, en, limit }) => {
    const text = textOf(recordOf(fields)[field]);
    if (text.trim() === "") return [];
    // Masked before it is cut: half a card number would no longer be recognised.
    const fenced = EXTERNAL_FENCE.fencePayload(maskSensitive(text).text, limit ?? limitOr(bodyMax, MAIL_BODY_LIMIT));
    return [lang === "zh" ? zh : en, fenced];
  }).join("\n");
}

function limitOr(limit: unknown, fallback: number): number {
  return typeof limit === "number" && !Number.isNaN(limit) ? limit : fallback;
}

function payloadText(payload: unknown): string {
  if (typeof payload === "string") return payload;
  try {
    return textOf(JSON.stringify(payload));
  } catch {
    // It is nested too deeply or refers to itself. The model is told so, and the run goes on.
    return "(this value cannot be written as JSON)";
  }
}
