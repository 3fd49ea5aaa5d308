import {
  extractDurations,
  extractPercent,
  extractResponsibility,
  FACT_CATEGORIES,
  type FactCategory,
  type FactItem,
  factItemKey,
} from "./fact-items.ts";
import { normalizeFactText } from "./fact-text.ts";
import { extractMoney, extractStandaloneCurrency } from "./money.ts";

/** The hard facts of a text by their keys, and the version of the rules that found them. Rewording leaves it as it is. */
export type FactFingerprint = Readonly<Record<string, string | number>>;

export interface FingerprintDifference {
  material: boolean;
  categories: FactCategory[];
  added: string[];
  removed: string[];
  version_mismatch: boolean;
}

export interface DifferenceOptions {
  /** Kinds of fact that `before` says nothing about don't count. */
  restrict_to_before_categories?: boolean;
  material_on?: "removed_only";
}

const VERSION_KEY = "_v";
/** Raise it with any change to what is extracted: otherwise that change would look like one of the sources. */
const FINGERPRINT_VERSION = 1;

export function extractFactFingerprint(text: string): FactFingerprint {
  const plain = normalizeFactText(text);
  const money = extractMoney(plain);
  const items = [
    ...extractDurations(plain),
    ...money.items,
    ...extractPercent(plain),
    ...extractStandaloneCurrency(plain, money),
    ...extractResponsibility(plain),
  ];
  return fingerprintOf(items.map((item) => [factItemKey(item), factItemValue(item)]));
}

/** Those of another version are left out. */
export function mergeFactFingerprints(fingerprints: readonly FactFingerprint[]): FactFingerprint {
  return fingerprintOf(fingerprints.filter(isCurrent).flatMap((fingerprint) => Object.entries(fingerprint)));
}

/** The stored one, unless the rules have changed since. */
export function currentFingerprint(card: { statement: string; fact_fingerprint?: FactFingerprint }): FactFingerprint {
  const stored = card.fact_fingerprint;
  return stored && isCurrent(stored) ? stored : extractFactFingerprint(card.statement);
}

export function factKeys(fingerprint: FactFingerprint | undefined): string[] {
  return Object.keys(fingerprint ?? {}).filter((key) => key !== VERSION_KEY);
}

/** A side without any fact is never material: it is more likely an error page than a policy without figures. */
export function diffFactFingerprints(
  before: FactFingerprint | undefined,
  after: FactFingerprint | undefined,
  options: DifferenceOptions = {},
): FingerprintDifference {
  const version_mismatch = before !== undefined && after !== undefined && before[VERSION_KEY] !== after[VERSION_KEY];
  const [had, has] = [factKeys(before), factKeys(after)];
  const isComparable = !version_mismatch && had.length > 0 && has.length > 0;
  const hits = (isComparable ? FACT_CATEGORIES : []).flatMap((category) => {
    const [old, now] = [keysIn(category, had), keysIn(category, has)];
    if (options.restrict_to_before_categories && old.size === 0) return [];
    const [added, removed] = [[...now.difference(old)], [...old.difference(now)]];
    const isHit = removed.length > 0 || (added.length > 0 && options.material_on !== "removed_only");
    return isHit ? [{ category, added, removed }] : [];
  });
  return {
    material: hits.length > 0,
    categories: hits.map(({ category }) => category),
    added: hits.flatMap(({ added }) => added),
    removed: hits.flatMap(({ removed }) => removed),
    version_mismatch,
  };
}

function keysIn(category: FactCategory, keys: readonly string[]): Set<string> {
  return new Set(keys.filter((key) => key.startsWith(`${category}:`)));
}

function fingerprintOf(entries: [string, string | number][]): FactFingerprint {
  return { [VERSION_KEY]: FINGERPRINT_VERSION, ...Object.fromEntries(entries) };
}

function isCurrent(fingerprint: FactFingerprint): boolean {
  return fingerprint[VERSION_KEY] === FINGERPRINT_VERSION;
}

function factItemValue(item: FactItem): string | number {
  if (item.kind === "money") return item.amount;
  if (item.kind === "currency") return item.currency;
  return item.kind === "responsibility" ? item.flag : item.n;
}
