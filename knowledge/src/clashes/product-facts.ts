import type { FactProposal } from "../cards/fact-card.ts";
import { dedupTokenSet } from "../fingerprints/duplicates.ts";
import { anyWord } from "../fingerprints/fact-text.ts";
import { BARE_NUMBER, type Quantity, specQuantities, withoutQuantities } from "./quantities.ts";

export const PRODUCT_FACT_SUBJECT_TYPE = "product_fact";

/** The states of a product, with their names for people. Any other counts as not known. */
export const PRODUCT_STATUS_NAMES: ReadonlyMap<string, string> = new Map([
  ["on_sale", "在售"],
  ["preorder", "预售"],
  ["upcoming", "未上市"],
  ["discontinued", "已停产"],
]);

export interface ProductFact {
  /** A market's code, or "all". */
  market: string;
  topic: string;
  statement: string;
  status: string;
}

/** What an import appends to a statement, such as （市场：US） or 【预售】. */
const TAIL_TAGS = /(?:\s?(?:【[^【】]{1,30}】|\((?:市场|状态|仅限|适用)[^()]{0,30}\))){1,4}\s?$/;
const FILLER_WORDS =
  /大约|约为|约|左右|可达|高达|最高|支持|配备|采用|具有|拥有|为|是|的|\b(?:about|approx|up to|the|is|are|has|have|with|of|an)\b/gi;

/** Without a figure to go by, the words have to agree more. */
const TEXT_COVERAGE = 0.8;
const FACT_COVERAGE = 0.5;

export function productFactOf({ statement, structured }: Pick<FactProposal, "statement" | "structured">): ProductFact {
  const member = (name: string): string => (typeof structured?.[name] === "string" ? structured[name] : "");
  return { market: member("market") || "all", topic: member("topic"), statement, status: member("product_status") };
}

/** What a statement speaks of, apart from its product and its figures. */
export function factWords(statement: string, names: readonly string[]): Set<string> {
  return dedupTokenSet(withoutQuantities(withoutNames(statement, names)).replace(FILLER_WORDS, " "));
}

/** `names` are the product's name and its aliases. */
export function sameProductFact(a: ProductFact, b: ProductFact, names: readonly string[]): boolean {
  if (!marketsOverlap(a, b)) return false;
  const [left, right] = [quantityKeys(a, names), quantityKeys(b, names)];
  const coverage = coverageOf(factWords(a.statement, names), factWords(b.statement, names));
  if (left.size === 0 && right.size === 0) return isSameTopic(a, b) && coverage >= TEXT_COVERAGE;
  if (left.size === 0 || right.size === 0) return false;
  return (left.isSubsetOf(right) || right.isSubsetOf(left)) && (isSameTopic(a, b) || coverage >= FACT_COVERAGE);
}

/** A note for people, where both state the same unit without sharing a value, or give the product different states. */
export function productFactClash(a: ProductFact, b: ProductFact): string | undefined {
  if (!marketsOverlap(a, b) || !isSameTopic(a, b)) return undefined;
  const theirs = measuresOf(b);
  for (const [unit, ours] of measuresOf(a)) {
    const others = theirs.get(unit);
    if (!others || ours.some(({ value }) => others.some((other) => other.value === value))) continue;
    return `${a.topic}：${asWritten(ours)} 对 ${asWritten(others)}`;
  }
  const [ourStatus, theirStatus] = [PRODUCT_STATUS_NAMES.get(a.status), PRODUCT_STATUS_NAMES.get(b.status)];
  return ourStatus && theirStatus && ourStatus !== theirStatus
    ? `${a.topic}：${ourStatus} 对 ${theirStatus}`
    : undefined;
}

function withoutNames(statement: string, names: readonly string[]): string {
  const text = statement.normalize("NFKC").replace(TAIL_TAGS, "");
  const given = names.map((name) => name.normalize("NFKC").trim()).filter(Boolean);
  return given.length === 0 ? text : text.replace(new RegExp(anyWord(given), "gi"), " ");
}

/** The 2 of "Lamp 2" is no figure. */
function quantityKeys({ statement }: ProductFact, names: readonly string[]): Set<string> {
  return new Set(specQuantities(withoutNames(statement, names)).map(({ unit, value }) => `${unit}:${value}`));
}

function measuresOf({ statement }: ProductFact): Map<string, Quantity[]> {
  const measures = specQuantities(statement).filter(({ unit }) => unit !== BARE_NUMBER);
  return Map.groupBy(measures, ({ unit }) => unit);
}

function asWritten(quantities: readonly Quantity[]): string {
  return [...new Set(quantities.map(({ raw }) => raw))].join("、");
}

/** The share of the shorter side's words that the other has too. */
function coverageOf(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  const fewer = Math.min(a.size, b.size);
  return fewer === 0 ? 0 : a.intersection(b).size / fewer;
}

function marketsOverlap(a: ProductFact, b: ProductFact): boolean {
  const markets = [a.market.toLowerCase(), b.market.toLowerCase()];
  return markets[0] === markets[1] || markets.includes("all");
}

function isSameTopic(a: ProductFact, b: ProductFact): boolean {
  return topicKey(a) !== "" && topicKey(a) === topicKey(b);
}

/** "其他" is what an import writes where it found no topic: two such facts have nothing in common. */
function topicKey({ topic }: ProductFact): string {
  const key = topic
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, "");
  return key === "其他" ? "" : key;
}
