import { maskSensitive } from "@plenvaro/contracts";
import { anyOf } from "@plenvaro/contracts/text";
import { contactsIn } from "../../chat/answers/personal-info.ts";
import { findOrderReference } from "../../text/order-reference.ts";

const GREETING = anyOf(
  /^\s*(?:hi|hello|hey|dear|good (?:morning|afternoon|evening)|hallo|guten (?:tag|morgen)|liebe[rs]?|sehr geehrte[rs]?)(?![a-zà-ÿ])/,
  /^\s*(?:bonjour|bonsoir|cher|chère|hola|buen[oa]s (?:días|tardes)|estimad[oa]|querid[oa])(?![a-zà-ÿ])/,
  /^\s*(?:ciao|buongiorno|gentile|car[oa]|olá|prezad[oa]|bom dia|boa tarde)(?![a-zà-ÿ])/,
);
/** Nobody, or up to four capitalised words, and the mark after them. */
const GREETED = /^( (?:there|all|team|everyone|again)|(?: \p{Lu}[\p{L}'’.-]*){0,4}) ?[,!:.]?\s*/u;
const CHINESE_GREETING = /^\s*(?:([^\s，,。!！]{1,20})[，, ]\s*)?(?:您好|你好)[，,!！。]?\s*/;
const SIGN_OFF = anyOf(
  /\n[ \t]{0,4}(?:(?:best|kind|warm|many) (?:regards|wishes|thanks)|best|regards|sincerely|yours \w{1,12}|cheers|thanks(?: again| in advance)?|thank you)[,.!]?[ \t]{0,4}\n/,
  /\n[ \t]{0,4}(?:mit freundlichen grüßen|(?:viele|liebe|beste) grüße|cordialement|bien à vous|(?:un )?saludos?|atentamente)[,.!]?[ \t]{0,4}\n/,
  /\n[ \t]{0,4}(?:(?:cordiali )?saluti|atenciosamente|abraços?|此致|祝好|谢谢|よろしくお願いします)[,.!，。]?[ \t]{0,4}\n/,
);
const LATIN = /^\p{Script=Latin}/u;
const LONGEST_SIGNATURE = 300;
const LATIN_NAME = /\p{Lu}[\p{L}'’-]+/gu;
const CHINESE_NAME = /(?<=^|[\s，,]|亲爱的|尊敬的)(?!亲爱的|尊敬的)[\u4e00-\u9fff]{2,4}(?=$|[\s，,])/gu;
const NO_NAME =
  /^(?:mr|mrs|ms|miss|dr|sir|madam|herr|frau|monsieur|madame|señora?|signora?|senhora?|there|all|team|everyone|customer|support|service|kunden?|客服|客户|亲爱的?|团队)$/i;
const TITLED = /[\u4e00-\u9fff]{1,2}(?=先生|女士|小姐|太太)|[\u4e00-\u9fff\u30a0-\u30ff]{1,8}(?<!客|皆)(?=様)/g;
const PARCEL = /\b(?:[A-Z]{2}\d{9}[A-Z]{2}|1Z[\dA-Z]{16}|[A-Z]{2,5}\d{8,20}|\d{10,22})\b/g;
const MOST_ORDERS = 20;

/** Those that a mail greets or signs with. */
export function namesIn(mail: string): string[] {
  const { greeted, signature } = partsOf(mail);
  const named = `${greeted}\n${signature.trim().split("\n", 1)[0]}`;
  const names = [...(named.match(LATIN_NAME) ?? []), ...(named.match(CHINESE_NAME) ?? [])];
  return [...new Set(names.filter((name) => !NO_NAME.test(name)))];
}

/** What a mail says, without greeting and signature, and without what tells who the customer is. */
export function deidentify(mail: string, names: readonly string[] = namesIn(mail)): string {
  let { text } = partsOf(mail);
  for (let left = MOST_ORDERS, order = findOrderReference(text); order && left > 0; left -= 1) {
    text = text.replaceAll(order, "[order]");
    order = findOrderReference(text);
  }
  text = text.replace(PARCEL, "[number]");
  for (const contact of new Set(contactsIn(text))) text = text.replaceAll(contact, "[contact]");
  const hidden = new Set(names);
  text = text.replace(TITLED, "[name]").replace(LATIN_NAME, (word) => (hidden.has(word) ? "[name]" : word));
  // Chinese has no gaps between words.
  for (const name of hidden) if (!LATIN.test(name)) text = text.replaceAll(name, "[name]");
  return maskSensitive(text).text.trim();
}

function partsOf(mail: string): { greeted: string; text: string; signature: string } {
  const signed = SIGN_OFF.exec(mail);
  const isSignature = signed !== null && mail.length - signed.index <= LONGEST_SIGNATURE;
  const body = isSignature ? mail.slice(0, signed.index) : mail;
  const signature = isSignature ? mail.slice(signed.index + signed[0].length) : "";
  const chinese = CHINESE_GREETING.exec(body);
  if (chinese) return { greeted: chinese[1] ?? "", text: body.slice(chinese[0].length), signature };
  const rest = body.replace(GREETING, "");
  const greeted = rest === body ? undefined : GREETED.exec(rest);
  return { greeted: greeted?.[1] ?? "", text: rest.slice(greeted?.[0].length ?? 0), signature };
}
