import { maskSensitive } from "@plenvaro/contracts";
import { sanitizeExternal } from "@plenvaro/contracts/text";
import { withoutContacts } from "../../chat/answers/personal-info.ts";
import { findOrderReference } from "../../text/order-reference.ts";
import { partsOf } from "./mail-parts.ts";
import { LATIN_NAME, namesIn, namesOf } from "./names.ts";

const LATIN = /^\p{Script=Latin}/u;
const TITLED = /[\u4e00-\u9fff]{1,2}(?=先生|女士|小姐|太太)|[\u4e00-\u9fff\u30a0-\u30ff]{1,8}(?<!客|皆)(?=様)/g;
const PARCEL = /\b(?:[A-Z]{2}\d{9}[A-Z]{2}|1Z[\dA-Z]{16}|[A-Z]{2,5}\d{8,20}|\d{10,22})\b/g;
/** "Ann Miller, 12 Oak St, Leeds LS1 4AP", once its street is hidden. */
const RECIPIENT = /(?<!\p{L})(?:\p{Lu}[\p{L}'’-]{1,30} ){1,2}\p{Lu}[\p{L}'’-]{1,30}(?=,?\s{1,3}\[contact\])/gu;
const TOWN = /(?<=\[contact\]), ?[^\n.,;]{0,30}\d[^\n.,;]{0,20}/g;
const MOST_ORDERS = 20;

/** What a mail says, without greeting and signature, and without what tells who the customer is. */
export function deidentify(mail: string, names: readonly string[] = namesIn(mail)): string {
  let { text } = partsOf(mail);
  for (let left = MOST_ORDERS, order = findOrderReference(text); order && left > 0; left -= 1) {
    text = text.replaceAll(order, "[order]");
    order = findOrderReference(text);
  }
  text = withoutContacts(text.replace(PARCEL, "[number]")).replace(RECIPIENT, "[name]").replace(TOWN, "");
  const hidden = new Set(names);
  text = text.replace(TITLED, "[name]").replace(LATIN_NAME, (word) => (hidden.has(word) ? "[name]" : word));
  // Chinese has no gaps between words.
  for (const name of hidden) if (!LATIN.test(name)) text = text.replaceAll(name, "[name]");
  return maskSensitive(text).text.trim();
}

/**
 * Cleans the texts of one correspondence for a model that learns from them. The reply may name a customer who only
 * signed, and the other way round.
 */
export function deidentifierOf(texts: readonly string[], customer = ""): (text: string) => string {
  const names = [...texts.flatMap(namesIn), ...namesOf(customer)];
  return (text) => deidentify(sanitizeExternal(text), names);
}
