import { hash } from "node:crypto";
import { cutCharacters } from "@plenvaro/contracts/text";
import { cleanText } from "@plenvaro/knowledge";
import { tokensOf } from "@plenvaro/skills";

/** Starts the text of a lesson that only records what a person deleted. */
export const DELETION_RULE_PREFIX = "不要写：";
export const EXAMPLE_RULE_PREFIX = "照这样写：";

const RULE_MAX_CHARS = 200;
const RULE_MIN_CHARS = 3;
const CLUSTER_SIMILARITY = 0.5;

/** What a client may send as a reason when the person only pressed a button. */
const BUTTON_WORDS =
  /不要了?|不用了?|不需要|不发了?|不行|不对|不好|不同意|不通过|驳回|拒绝|算了|稍后|继续|好的|reject(?:ed)?|declined?|skip|nope|no|ok/g;
const NEGATION = /[不别勿禁]|\b(?:no|not|never|avoid|don['’]?t)\b/i;
/** Numbers, and names in backticks. */
const ANCHORS = /\d+(?:\.\d+)?|`[^`]{1,100}`/g;

/** On one line, without a bullet before it or a full stop after it. */
export function ruleText(text: string): string {
  return cutCharacters(cleanText(text), RULE_MAX_CHARS);
}

export function semanticKey(rule: { skill: string; section_id?: string; kind: string; text: string }): string {
  const parts = [rule.skill, rule.section_id ?? "", rule.kind, lettersOf(rule.text), anchorsOf(rule.text)];
  return hash("sha256", JSON.stringify(parts)).slice(0, 24);
}

/** Without the prefix that all lessons of a kind share. */
export function keyTokens(text: string): Set<string> {
  const prefix = [DELETION_RULE_PREFIX, EXAMPLE_RULE_PREFIX].find((known) => text.startsWith(known)) ?? "";
  return tokensOf(text.slice(prefix.length));
}

/** From 0 to 1. Texts that differ in a number, a name or a negation share most words and are different rules. */
export function keySimilarity(a: string, b: string): number {
  if (anchorsOf(a) !== anchorsOf(b) || NEGATION.test(a) !== NEGATION.test(b)) return 0;
  const [first, second] = [keyTokens(a), keyTokens(b)];
  const shared = first.intersection(second).size;
  return shared === 0 ? 0 : shared / (first.size + second.size - shared);
}

export function isSimilarRule(a: string, b: string): boolean {
  return keySimilarity(a, b) > CLUSTER_SIMILARITY;
}

/** An item joins the first cluster whose first item says the same. */
export function clusterBySimilarity<Item extends { text: string }>(items: readonly Item[]): [Item, ...Item[]][] {
  const clusters: [Item, ...Item[]][] = [];
  for (const item of items) {
    const cluster = clusters.find(([head]) => isSimilarRule(head.text, item.text));
    if (cluster) cluster.push(item);
    else clusters.push([item]);
  }
  return clusters;
}

/** False for a text that is no more than the name of a button. */
export function isReadableRule(text: string): boolean {
  const letters = lettersOf(text);
  return letters.length >= RULE_MIN_CHARS && letters.replace(BUTTON_WORDS, "") !== "";
}

export function isDeletionFallback({ kind, text }: { kind: string; text: string }): boolean {
  return kind === "anti_example" && text.startsWith(DELETION_RULE_PREFIX);
}

export function clipped(text: string, most: number): string {
  const start = cutCharacters(text, most);
  return start === text ? text : `${start}…`;
}

export function quoted(text: string, most: number): string {
  return `「${clipped(text, most)}」`;
}

function lettersOf(text: string): string {
  return text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, "");
}

function anchorsOf(text: string): string {
  return (text.normalize("NFKC").match(ANCHORS) ?? []).sort().join(" ");
}
