import { anyOf } from "../text/any-of.ts";
import { hasCjk } from "../text/cjk.ts";
import { normalizedTextOf, textOf } from "../text/lenient.ts";

/** The states by the first digits of their ZIP codes: "Berlin, DE 10115" is not in Delaware. */
const US_STATES = [
  ["0", "CT|MA|ME|NH|NJ|RI|VT"],
  ["1", "NY|PA"],
  ["19", "DE"],
  ["2", "DC|MD|NC|SC|VA|WV"],
  ["3", "AL|FL|GA|MS|TN"],
  ["4", "IN|KY|MI|OH"],
  ["5", "IA|MN|MT|ND|SD|WI"],
  ["6", "IL|KS|MO|NE"],
  ["7", "AR|LA|OK|TX"],
  ["8", "AZ|CO|ID|NM|NV|UT|WY"],
  ["9", "AK|CA|HI|OR|WA"],
]
  .map(([digits, states]) => `(?:${states}),? (?=${digits})`)
  .join("|");

/**
 * The first that matches holds; they read normalised text with single blanks. Streets are named after countries
 * ("China Basin St", "香港中路"), so a name counts only where an address has its country: last in English, first or
 * alone at the end in Chinese. What is only typical of a country, such as the shape of a postcode, comes after all
 * the names.
 */
export const COUNTRY_HINTS: readonly (readonly [code: string, pattern: RegExp])[] = [
  [
    "HK",
    country(/(?:hong ?kong|hk)(?: sar| s\.a\.r\.)?(?:,? china)?|kowloon/, /(?:中[国國] ?)?香港|九[龙龍](?!坡)|新界/),
  ],
  ["MO", country(/maca[ou](?: sar)?(?:,? china)?/, /(?:中[国國] ?)?澳[门門]/)],
  [
    "TW",
    country(
      /taiwan(?:,? (?:china|\(?r\.?o\.?c\.?\)?))?|taipei(?: city)?/,
      /(?:中[国國] ?)?[台臺][湾灣]|(?:[台臺][北中南]|新北|高雄|桃園|新竹)市/,
    ),
  ],
  ["CN", country(/china|prc/, /中[国國]|中华人民共和国/)],
  ["US", country(/united states(?: of america)?|u\.?s\.?a?|new mexico/, /美[国國]/)],
  [
    "GB",
    country(
      /united kingdom|u\.?k|great britain|(?<!new )england|scotland|(?<!south )wales|northern ireland/,
      /英[国國]/,
    ),
  ],
  ["CA", country(/canada/, /加拿大/)],
  ["AU", country(/australia|new south wales/, /澳大利亚|澳洲/)],
  ["NZ", country(/new zealand/, /新西兰/)],
  ["IE", country(/ireland/, /爱尔兰/)],
  ["DE", country(/germany|deutschland/, /德[国國]/)],
  ["FR", country(/france/, /法[国國]/)],
  ["IT", country(/italy|italia/, /意大利/)],
  ["ES", country(/spain|españa/, /西班牙/)],
  ["NL", country(/netherlands|nederland/, /荷兰/)],
  ["JP", country(/japan/, /日本|[東东]京都|大阪[府市]|京都府|北海道|神奈川/)],
  ["KR", country(/(?<!north )korea/, /韩国|韓國|首尔/)],
  ["SG", country(/singapore/, /新加坡/)],
  ["MY", country(/malaysia/, /马来西亚/)],
  ["TH", country(/thailand/, /泰[国國]/)],
  ["VN", country(/viet ?nam/, /越南/)],
  ["ID", country(/indonesia/, /印度尼西亚|印尼/)],
  ["PH", country(/philippines/, /菲律宾/)],
  ["IN", country(/india/, /印度/)],
  ["AE", country(/united arab emirates|uae|dubai/, /阿联酋|迪拜/)],
  ["MX", country(/m[eé]xico/, /墨西哥/)],
  ["BR", country(/bra[sz]il/, /巴西/)],
  ["US", new RegExp(String.raw`\b(?:${US_STATES})\d{5}(?:-\d{4})?\.?$`)],
  ["CA", /\b[A-Z]\d[A-Z] ?\d[A-Z]\d$/],
  ["GB", /\b[A-Z]{1,2}\d[A-Z\d]? \d[A-Z]{2}$/],
  ["AU", /\b(?:NSW|VIC|QLD|WA|SA|TAS|ACT|NT) \d{4}$/],
  ["HK", /香港 ?(?:九[龙龍]|新界|[岛島]|特[别別]行政[区區])/],
  ["TW", /(?:新竹|苗栗|彰化|南投|雲林|嘉義|屏東|宜蘭|花蓮|[台臺]東|澎湖)縣/],
  ["JP", /[〒県\p{Script=Hiragana}\p{Script=Katakana}]/u],
  ["KR", /\p{Script=Hangul}/u],
  ["CN", lastInAddress(/beijing|shanghai|shenzhen|guangzhou|hangzhou|guangdong|zhejiang|jiangsu|fujian/)],
];

const COUNTRY_OF_ZONE = new Map([
  ["Asia/Shanghai", "CN"],
  ["Asia/Chongqing", "CN"],
  ["Asia/Harbin", "CN"],
  ["Asia/Urumqi", "CN"],
  ["Asia/Hong_Kong", "HK"],
  ["Asia/Taipei", "TW"],
]);

/** The two-letter code of the country that a postal address points to, or else the time zone. */
export function inferCountry(address: string | undefined, tz?: string): string | undefined {
  const text = normalizedTextOf(address).replace(/\s+/g, " ").trim();
  const hinted = COUNTRY_HINTS.find(([, pattern]) => pattern.test(text))?.[0];
  return hinted ?? (hasCjk(text) ? "CN" : COUNTRY_OF_ZONE.get(textOf(tz).trim()));
}

function country(english: RegExp, chinese: RegExp): RegExp {
  const first = new RegExp(String.raw`^(?:.{0,4}地址: ?)?[\d -]{0,9}(?:${chinese.source})(?![东西南北中]?[路街]|大道)`);
  const last = new RegExp(String.raw`[ ,](?:${chinese.source})[.。]?$`);
  return anyOf(lastInAddress(english), first, last);
}

/** Only its code in brackets and a postcode may follow. */
function lastInAddress(name: RegExp): RegExp {
  return new RegExp(String.raw`\b(?:${name.source})(?: \([a-z]{2}\))?[.,]?(?: [\d-]{3,10})?\.?$`, "i");
}
