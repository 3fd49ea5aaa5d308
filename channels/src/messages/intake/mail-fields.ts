import { cutText } from "@plenvaro/contracts/cut-text";
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import type { MessageAddress } from "../message.ts";

const TRIAGE_HEADERS = new Set([
  "list-unsubscribe",
  "list-id",
  "auto-submitted",
  "precedence",
  "content-type",
  "x-failed-recipients",
  "x-autoreply",
  "x-autorespond",
  "reply-to",
  "return-path",
  "authentication-results",
]);

const HEADER_VALUE_MAX = 500;

/** Of a header that is repeated, the first: it is the one that the receiving server wrote last. */
export function triageHeaders(mail: { headerLines: readonly { key: string; line: string }[] }): Record<string, string> {
  const headers: Record<string, string> = {};
  for (const { key, line } of mail.headerLines) {
    const name = key.toLowerCase();
    if (!TRIAGE_HEADERS.has(name) || name in headers) continue;
    const value = line
      .slice(line.indexOf(":") + 1)
      .replace(/\r?\n/g, "")
      .trim();
    if (value !== "") headers[name] = cutText(value, HEADER_VALUE_MAX);
  }
  return headers;
}

/** The addresses in one or several of the MIME parser's address objects, each once. */
export function addressesOf(objects: unknown): MessageAddress[] {
  const entries = [objects].flat().flatMap((object) => recordsOf(recordOf(object).value));
  const byEmail = new Map<string, MessageAddress>();
  for (const entry of entries) {
    const email = normalizeMailAddress(entry.address);
    const name = textOf(entry.name).trim();
    if (email !== "" && !byEmail.has(email)) byEmail.set(email, { email, ...(name && { name }) });
  }
  return [...byEmail.values()];
}
