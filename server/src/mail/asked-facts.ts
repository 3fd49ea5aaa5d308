import { cutCharacters } from "@plenvaro/contracts/text";
import type { CompanyFactKey } from "../organizations/company/facts/company-facts.ts";

const READ_CHARS = 4000;

/** In the order of the company's profile. English words count only as whole words, Chinese ones anywhere. */
const ASKS = new Map<CompanyFactKey, RegExp>([
  ["legal_name", /\b(?:company|legal|registered|business) name\b|公司全称|公司名称|营业执照/i],
  [
    "postal_address",
    /\b(?:address|located|location|where (?:are|is) your?|office|warehouse|visit you)\b|地址|在哪|位置|办公室|仓库/i,
  ],
  ["support_phone", /\b(?:phone|telephone|call you|contact number|whatsapp|tel)\b|电话|手机号|联系方式/i],
  ["support_email", /\b(?:e-?mail address|contact e-?mail|which e-?mail)\b|邮箱/i],
  ["website", /\b(?:web ?site|url|online store)\b|官网|网址/i],
]);

/** The company facts that a mail asks for and nobody has filled in. A draft would have to invent them. */
export function askedButEmpty(
  { subject, text }: { subject: string; text: string },
  facts: Partial<Record<CompanyFactKey, string | undefined>>,
): CompanyFactKey[] {
  const asked = `${subject}\n${cutCharacters(text, READ_CHARS)}`;
  return [...ASKS].flatMap(([key, words]) => (!facts[key]?.trim() && words.test(asked) ? [key] : []));
}
