/*
 * Compares and splits product names so that different spellings of one product can be brought
 * together. Brand words are guessed from first words that several names share. `productKey` uses
 * them to build a key for comparing, while `parseProductName` uses them to find the name proper
 * and, in brackets, a model code. The brands passed to either must be in lower case, as
 * `brandPrefixes` and `brandWords` return them.
 */
import { wordingKey } from "./wording.ts";

export interface ProductName {
  /** Empty for a generic name. */
  main: string;
  code?: string;
  /** It is only a brand, or a word for all products. */
  generic: boolean;
}

export const GENERAL_PRODUCT = "通用";

const GENERIC_NAMES = new Set(["", GENERAL_PRODUCT, ..."全部 全系列 所有产品 产品 品牌 公司 general all".split(" ")]);
const LETTER = /[a-z\u4e00-\u9fa5]/i;
const EDITION = /(?:版|版本|\bedition|\bversion)$/i;
/**
 * Two to twenty characters that begin with a letter and hold a digit: "X200" is a code, "Pro" and
 * "2024" are not.
 */
const MODEL_CODE = /^(?=.*\d)[a-z][a-z\d._-]{1,19}$/i;

/** The first words that begin several names. */
export function brandPrefixes(products: readonly string[]): string[] {
  const names = [...new Set(products.map((name) => name.toLowerCase().trim()))].map((name) => name.split(/\s+/));
  return sharedFirstWords(names.filter((words) => words.length > 1));
}

export function productKey(product: string, brands: readonly string[]): string {
  const name = product.toLowerCase().trim();
  const brand = brands.find((word) => name.startsWith(word)) ?? "";
  // A name that is nothing but the brand speaks of all products. Otherwise the brand is cut off
  // and separators go: with the brand "nova", "Nova Lamp-1" becomes "lamp1".
  if (brand !== "" && name === brand) return GENERAL_PRODUCT;
  return name.slice(brand.length).replace(/[\s_\-·（）()【】[\]]/g, "");
}

/** Stricter than `brandPrefixes`, since names are rewritten by them: "Lamp 1" and "Lamp 2" make no brand of "Lamp". */
export function brandWords(products: readonly string[], brand: string): string[] {
  const own = brand.trim().toLowerCase();
  const distinct = new Set(products.map((name) => name.normalize("NFKC").trim().toLowerCase().replace(/\s+/g, " ")));
  const names = [...distinct]
    .map((name) => name.split(" "))
    .filter(([first = "", ...rest]) => !/\d/.test(first) && LETTER.test(rest.join("")));
  // A given brand of several words is left out here. The shared words need at least two distinct
  // names behind them.
  return [...new Set([...(/^\S+$/.test(own) ? [own] : []), ...sharedFirstWords(names)])];
}

export function parseProductName(raw: string, brands: readonly string[]): ProductName {
  // NFKC has turned full-width brackets into plain ones, so the pattern below needs only those.
  // "Lamp (X200)" gives the main name "Lamp" and the code "X200", "Lamp (Pro edition)" gives just
  // "Lamp", and "Lamp (red)" stays whole.
  const name = withoutBrand(raw.normalize("NFKC").trim(), brands);
  if (GENERIC_NAMES.has(wordingKey(name))) return { main: "", generic: true };
  const [main = "", inner = ""] =
    /^([^()]+)\(([^()]+)\)$/
      .exec(name)
      ?.slice(1)
      .map((part) => part.trim()) ?? [];
  if (main !== "" && EDITION.test(inner)) return { main, generic: false };
  if (main !== "" && MODEL_CODE.test(inner)) return { main, code: inner, generic: false };
  return { main: name, generic: false };
}

function withoutBrand(name: string, brands: readonly string[]): string {
  for (const brand of brands) {
    if (wordingKey(name) === wordingKey(brand)) return "";
    const rest = name.slice(brand.length);
    // The brand must end where a word ends: "nova" is cut from "Nova Lamp" but not from
    // "Novalite". What remains needs a letter, so "Nova 5" keeps its brand and doesn't become "5".
    const isLed = name.slice(0, brand.length).toLowerCase() === brand && /^[^a-z\d]/i.test(rest);
    if (isLed && LETTER.test(rest)) return rest.trim();
  }
  return name;
}

function sharedFirstWords(names: readonly string[][]): string[] {
  return [...Map.groupBy(names, ([first = ""]) => first)].flatMap(([word, led]) => (led.length >= 2 ? word : []));
}
