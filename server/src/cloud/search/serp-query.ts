/*
 * Turns unknown input into a search query, or throws an `invalid_input` error that names the first
 * field found wrong. Text is trimmed before it is checked, and the codes are put in lower case.
 */
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { SearchDataError } from "./search-data-error.ts";

export const SEARCH_ENGINES: readonly string[] = ["google", "bing"];
const LONGEST_QUERY = 400;
/**
 * Matched after lower-casing: "zh-CN" arrives as "zh-cn" and passes, while "en_us" fails on the
 * underscore.
 */
const LANGUAGE = /^[a-z]{2,3}(?:-[a-z\d]{2,8})*$/;

/** The only form in which a search reaches a provider. */
export interface SerpQuery {
  query: string;
  engine: string;
  country: string;
  language: string;
  device?: "desktop" | "mobile";
}

export function normalizeSerpQuery(input: unknown): SerpQuery {
  const given = recordOf(input);
  const refuse = (message: string) => new SearchDataError("invalid_input", message);
  const query = textOf(given.query).trim();
  // The length is taken after trimming: 400 passes, 401 doesn't.
  if (query === "" || query.length > LONGEST_QUERY) throw refuse("要查的词是空的或太长了（最多 400 个字）。");
  const [engine = "", country = "", language = ""] = [given.engine, given.country, given.language].map((value) =>
    textOf(value).trim().toLowerCase(),
  );
  if (!SEARCH_ENGINES.includes(engine)) throw refuse(`搜索引擎只认 ${SEARCH_ENGINES.join(" / ")}。`);
  if (!/^[a-z]{2}$/.test(country)) throw refuse("国家要写两位字母代码，比如 us、gb、de。");
  if (!LANGUAGE.test(language)) throw refuse("语言要写语言代码，比如 en、de、zh。");
  const { device } = given;
  // An unknown device is left out of the query, not refused.
  return { query, engine, country, language, ...((device === "desktop" || device === "mobile") && { device }) };
}
