import { maskSensitive } from "@plenvaro/contracts";
import { anyOf, normalizedTextOf } from "@plenvaro/contracts/text";

/** An order or tracking number, such as the customer's own. */
const REFERENCE = /[a-z0-9][a-z0-9-]{4,}/gi;
const EMAIL = /[\p{L}\p{N}._%+-]{1,64}@(?:[\p{L}\p{N}-]{1,63}\.){1,8}[\p{L}\p{N}-]{2,63}/u;
const PHONE = /(?<![\d.])[+(]{0,2}\d(?:[\s().\-/]{0,2}\d){6,18}/g;
const DATE = /^\d{4}[-/.]\d{1,2}[-/.]\d{1,2}$/;
const PHONE_DIGITS = 8;
const CONTACT = "[contact]";

const STREET_EN = anyOf(
  /\b\d{1,5}[a-z]?,?\s(?!(?:minute|hour|day|week|time|block)s?\b)(?:[a-z][a-z'.-]{0,20}\s){1,3}(?:street|avenue|boulevard)\b/,
  /\bp\.?\s?o\.?\sbox\s\d/,
);
/** Short forms are words of their own too: only capitals make "12 Oak Dr" an address. */
const STREET_SHORT =
  /\b\d{1,5}[A-Za-z]?,?\s(?:[A-Z][a-z'.-]{0,20}\s){1,3}(?:St|Ave|Blvd|Road|Rd|Lane|Ln|Terrace|Dr|Drive|Ct|Court|Pl|Place|Sq|Square|Way|Hwy)\b/;
const STREET_ELSEWHERE = anyOf(
  /\b[a-zäöüß-]{2,30}(?:straße|strasse|str\.|weg|platz|allee|gasse)\s?\d{1,4}\b/,
  /\b\d{1,4}(?:\s?(?:bis|ter))?,?\s(?:rue|avenue|boulevard|chemin|impasse|quai)\s(?:de |du |des |d['’]|la |le |les )*[a-zà-ÿ]{2,}/,
  /\b(?:calle|avenida|avda?\.|paseo|plaza|via|viale|piazza|corso|rua|travessa|praça)\s[a-zà-ÿ.\s'’]{2,40}?,?\s(?:n[º°.]?\s?)?\d{1,5}\b(?! ?(?:ore|giorni|horas|d[ií]as|euro|km|cm|[€%]))/,
);
const ADDRESS_ZH =
  /(?:[\u4e00-\u9fff]{1,12}(?:路|街|大道|巷|弄|胡同))\s?\d{1,5}\s?(?:号|弄)|\d{1,4}\s?(?:号楼|栋|幢|单元)\s?\d{1,5}|[省市][\u4e00-\u9fff]{1,8}[区县镇][\u4e00-\u9fff]{1,12}(?:路|街道?|村|小区)|〒\s?\d{3}-?\d{4}|[都道府県][\u3040-\u9fff]{1,8}[市区町村][\u3040-\u9fff]{1,10}\d/;

const PATTERNS = [EMAIL, STREET_EN, STREET_SHORT, STREET_ELSEWHERE, ADDRESS_ZH].map(
  (pattern) => new RegExp(pattern, `${pattern.flags}g`),
);

/** Whether a reply gives away somebody's data. The references that `known_text` holds are the customer's own. */
export function hasPersonalInfo(written: string, known_text = ""): boolean {
  const own = new Set(referencesIn(known_text));
  const text = normalizedTextOf(written).replace(REFERENCE, (token) => (own.has(token.toLowerCase()) ? " " : token));
  return withoutContacts(text) !== text || maskSensitive(text).rules.length > 0;
}

/** With "[contact]" for each mail address, postal address and phone number. */
export function withoutContacts(text: string): string {
  return PATTERNS.reduce((left, pattern) => left.replace(pattern, CONTACT), text).replace(PHONE, (run) =>
    isPhoneNumber(run) ? CONTACT : run,
  );
}

function referencesIn(text: string): string[] {
  const tokens = normalizedTextOf(text).toLowerCase().match(REFERENCE) ?? [];
  return tokens.filter((token) => /\d/.test(token));
}

function isPhoneNumber(run: string): boolean {
  return run.replace(/\D/g, "").length >= PHONE_DIGITS && !DATE.test(run.trim());
}
