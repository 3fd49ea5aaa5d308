import { textOf } from "../text/lenient.ts";

/** Google's consumer mail domains. Any other domain with a Google mailbox is a company's own. */
export const PERSONAL_GMAIL_DOMAINS: readonly string[] = ["gmail.com", "googlemail.com"];

export type GmailAccountKind = "personal" | "workspace" | "unknown";

/** The bare address in lower case, also out of "Anna <anna@example.com>" and "mailto:anna@example.com". */
export function normalizeMailAddress(address: unknown): string {
  const text = textOf(address).trim();
  const bare = /<([^<>]+)>$/.exec(text)?.[1] ?? text;
  return bare
    .trim()
    .toLowerCase()
    .replace(/^mailto:/, "");
}

/** The form in which two addresses of one mailbox are equal: no "+tag", and no dots where Gmail ignores them. */
export function normalizeEmailAlias(email: unknown): string {
  const text = textOf(email).trim().toLowerCase();
  const at = text.lastIndexOf("@");
  if (at < 1 || at === text.length - 1) return text;
  const domain = text.slice(at + 1);
  const plus = text.indexOf("+");
  const local = text.slice(0, plus > 0 && plus < at ? plus : at);
  return `${PERSONAL_GMAIL_DOMAINS.includes(domain) ? local.replaceAll(".", "") : local}@${domain}`;
}

/** Which kind of Google account an address is, given that it is one. */
export function gmailAccountKind(address: unknown): GmailAccountKind {
  const text = textOf(address).trim().toLowerCase();
  const at = text.lastIndexOf("@");
  const domain = text.slice(at + 1);
  if (at < 1 || !domain.includes(".")) return "unknown";
  return PERSONAL_GMAIL_DOMAINS.includes(domain) ? "personal" : "workspace";
}
