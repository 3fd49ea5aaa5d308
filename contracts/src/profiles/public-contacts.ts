import { cutCharacters } from "../text/cut-text.ts";
import { listOf, recordOf, singleSpaced, textOf } from "../text/lenient.ts";
import { parseWebUrl } from "./profile-urls.ts";

export const PUBLIC_CONTACT_KINDS = ["email", "website", "social", "link_hub", "agency", "other"] as const;
export const PUBLIC_CONTACT_VALUE_MAX = 300;
export const PUBLIC_CONTACT_LABEL_MAX = 40;
export const MAX_PUBLIC_CONTACTS = 12;

export interface PublicContact {
  kind: (typeof PUBLIC_CONTACT_KINDS)[number];
  /** A public mail address or URL. */
  value: string;
  label?: string;
}

/** Pages behind a sign-in, and links made for one recipient. Whole segments only: "/accounting" is public. */
export const PRIVATE_PATH_RE =
  /\/(?:(?:wp-)?admin|(?:wp-)?log-?in|sign-?in|oauth2?|auth|accounts?|my-account|settings|dashboard|inbox|direct|messages|checkouts?|orders|reset-password|password[-_]reset|verify|unsubscribe)(?:\.php)?(?:\/|$)/i;

export const CREDENTIAL_PARAM_RE =
  /(?:token|secret|password|passwd|signature|credentials?|(?:api|access|auth)[-_]?key|session[-_]?id|sessid)$|^(?:key|code|auth|authorization|sig|sid|session|jwt|otp|pwd|pass|ticket)$/i;

export const TRACKING_PARAM_RE =
  /^(?:utm_|mc_|_hs|share_)|^(?:fbclid|gclid|dclid|gbraid|wbraid|msclkid|ttclid|twclid|yclid|igshid|igsh|mibextid|srsltid|si|feature|ref|ref_src|ref_url|spm|spm_id_from|vd_source|is_from_webapp|sender_device|_ga|_gl|_t|_r)$/i;

const MAIL_ADDRESS = /^[\w.!#$%&'*+=^`{|}~-]{1,64}@(?:[a-z\d][a-z\d-]{0,62}\.){1,8}[a-z][a-z\d-]{1,62}$/;
/** "logo@2x.png" looks like an address in a page's text. */
const IMAGE_FILE = /\.(?:png|jpe?g|gif|webp|avif|svg)$/;

/** A URL that may be stored and shared: without tracking and fragment, and never one that lets its holder in. */
export function publicUrlOf(raw: unknown): string | undefined {
  const url = parseWebUrl(textOf(raw).trim());
  if (!url || !url.hostname.includes(".") || PRIVATE_PATH_RE.test(url.pathname)) return undefined;
  const parameters = [...url.searchParams];
  if (parameters.some(([name]) => CREDENTIAL_PARAM_RE.test(name))) return undefined;
  url.hash = "";
  url.search = new URLSearchParams(parameters.filter(([name]) => !TRACKING_PARAM_RE.test(name))).toString();
  return url.href.length <= PUBLIC_CONTACT_VALUE_MAX ? url.href : undefined;
}

/** The address in lower case, also out of a "mailto:" link. */
export function publicEmailOf(raw: unknown): string | undefined {
  const text = textOf(raw).trim().toLowerCase();
  const address = /^mailto:([^?]*)/.exec(text)?.[1]?.replace("%40", "@") ?? text;
  const sound = address.length <= PUBLIC_CONTACT_VALUE_MAX && MAIL_ADDRESS.test(address) && !IMAGE_FILE.test(address);
  return sound ? address : undefined;
}

/** The contacts that may be kept of those that a page or a data service lists, each once. */
export function sanitizePublicContacts(raw: unknown): PublicContact[] {
  const contacts: PublicContact[] = [];
  for (const entry of listOf(raw)) {
    const contact = readContact(recordOf(entry));
    if (!contact || contacts.some(({ kind, value }) => kind === contact.kind && value === contact.value)) continue;
    contacts.push(contact);
    if (contacts.length === MAX_PUBLIC_CONTACTS) break;
  }
  return contacts;
}

function readContact(entry: Record<string, unknown>): PublicContact | undefined {
  const kind = PUBLIC_CONTACT_KINDS.find((known) => known === entry.kind);
  const given = textOf(entry.value).trim();
  if (!kind || given.length > PUBLIC_CONTACT_VALUE_MAX) return undefined;
  const value = publicValueOf(kind, given);
  if (!value) return undefined;
  const label = cutCharacters(singleSpaced(entry.label), PUBLIC_CONTACT_LABEL_MAX);
  return { kind, value, ...(label && { label }) };
}

/** No text is both an address and an absolute URL, so the kinds that take either try both. */
function publicValueOf(kind: PublicContact["kind"], value: string): string | undefined {
  if (kind === "email") return publicEmailOf(value);
  if (kind === "website" || kind === "social") return publicUrlOf(value);
  return publicEmailOf(value) ?? publicUrlOf(value);
}
