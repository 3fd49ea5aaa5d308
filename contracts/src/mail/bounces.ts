import { plainWordsOf, recordOf, textOf } from "../text/lenient.ts";
import { normalizeMailAddress } from "./addresses.ts";
import { PERMANENT_FAILURE, TEMPORARY_FAILURE } from "./bounce-phrases.ts";

export type BounceHardness = "hard" | "soft";

/** What a delivery status notification (RFC 3464) says of its first recipient. */
export interface DsnFields {
  status_class: "2" | "4" | "5" | null;
  recipient: string | null;
  diagnostic: string | null;
}

const ADDRESS_AFTER_TYPE = /(?!;)\s*(?:[^\s;][^;\r\n\u2028\u2029]*)?;\s*([^\s<>]+@[^\s<>]+)/;

const STATUS = fieldLine("Status", /\s*([245])\.\d+\.\d+(?!\.?\d)/);
const FINAL_RECIPIENT = fieldLine("Final-Recipient", ADDRESS_AFTER_TYPE);
const ORIGINAL_RECIPIENT = fieldLine("Original-Recipient", ADDRESS_AFTER_TYPE);
const DIAGNOSTIC = fieldLine("Diagnostic-Code", /(.*)/);

// Not inside a longer dotted number: the IP address 10.5.12.3 holds no status code.
const PERMANENT_STATUS = /(?<!\d\.)\b5\.\d{1,3}\.\d{1,3}\b(?!\.\d)/;
const TEMPORARY_STATUS = /(?<!\d\.)\b4\.\d{1,3}\.\d{1,3}\b(?!\.\d)/;

export function parseDsnFields(body: unknown): DsnFields {
  const text = textOf(body);
  const statusClass = STATUS.exec(text)?.[1] as DsnFields["status_class"] | undefined;
  const recipient = (FINAL_RECIPIENT.exec(text) ?? ORIGINAL_RECIPIENT.exec(text))?.[1];
  return {
    status_class: statusClass ?? null,
    recipient: normalizeMailAddress(recipient) || null,
    diagnostic: DIAGNOSTIC.exec(text)?.[1]?.trim() || null,
  };
}

/** In doubt a bounce is soft, since a hard one stops all mail to the address at once. */
export function bounceHardness(classification: { bounce_type?: string } | undefined, text: unknown): BounceHardness {
  const { bounce_type } = recordOf(classification);
  if (bounce_type === "hard" || bounce_type === "soft") return bounce_type;
  const notice = plainWordsOf(text);
  if (PERMANENT_STATUS.test(notice)) return "hard";
  if (TEMPORARY_STATUS.test(notice) || TEMPORARY_FAILURE.test(notice)) return "soft";
  return PERMANENT_FAILURE.test(notice) ? "hard" : "soft";
}

/** The indent stays within its line: `^\s*` would cross every following empty line again from each of them. */
function fieldLine(name: string, value: RegExp): RegExp {
  return new RegExp(String.raw`^[^\S\r\n\u2028\u2029]*${name}:${value.source}`, "im");
}
