/*
 * Finds which facts a draft repeats, and turns used facts into things that a person can open.
 * `usedByText` brings draft and facts into the same plain form and ranks the facts by shared
 * figures and profile values. `evidenceFor` collects the media and pages of the used facts through
 * the caller's `MediaLookup` and drops repeats. Nothing is kept between calls.
 */
import { cutText, sanitizeLabel } from "@plenvaro/contracts/text";
import type { LibraryFact, TaggedFact } from "./library.ts";

/** Something that the person who decides can open, to check a source. */
export type Evidence = { kind: "image" | "link"; label: string; source_tag: string } & (
  | { url: string }
  | { ref: string; asset_id: string; mime?: string }
);

export interface MediaLookup {
  /** "asset://" and an asset's id, or public links. */
  mediaOf(fact_card_id: string): readonly string[];
  assetOf(asset_id: string): { name: string; mime?: string } | undefined;
}

const MOST_FOUND = 5;
const MOST_EVIDENCE = 4;
const PROFILE_BONUS = 3;
/**
 * A shorter value could turn up in a draft by chance. It earns no bonus, but its figures still
 * count.
 */
const SHORTEST_PROFILE_VALUE = 6;
const ASSET_PREFIX = "asset://";
/**
 * Expects lowercased text. "usb3 holds 2.5kg for 30 days" gives "usb3", "2.5kg" and "30".
 */
const FIGURE = /(?:(?<![a-z])[a-z]+)?\d+(?:[.,]\d+)?[a-z°%]*/g;
const IMAGE_LINK = /\.(?:png|jpe?g|gif|webp|avif)(?:[?#]|$)/i;

/** The sources whose figures or profile values the draft repeats, for a model that didn't say what it used. */
export function usedByText<Fact extends LibraryFact>(draft: string, sources: readonly Fact[]): Fact[] {
  const written = plain(draft);
  // One-character figures are dropped since they would match too many sources: "3" goes, "30"
  // stays.
  const matchers = [...new Set(written.match(FIGURE))].filter((figure) => figure.length > 1).map(matcherOf);
  const countOf = ({ kind, text }: Fact): number => {
    const source = plain(text);
    // The label must be cut off before `plain` runs: NFKC turns "：" into ":", and `indexOf` would
    // no longer find it.
    const value = kind === "profile" ? plain(text.slice(text.indexOf("：") + 1)) : "";
    const bonus = value.length >= SHORTEST_PROFILE_VALUE && written.includes(value) ? PROFILE_BONUS : 0;
    return matchers.filter((matcher) => matcher.test(source)).length + bonus;
  };
  // The sort is stable, so sources with equal counts keep their library order when the list is cut
  // to five.
  return sources
    .filter(({ kind }) => kind !== "user_said" && kind !== "approved_reply")
    .map((source) => ({ source, count: countOf(source) }))
    .filter(({ count }) => count > 0)
    .sort((a, b) => b.count - a.count)
    .slice(0, MOST_FOUND)
    .map(({ source }) => source);
}

export function evidenceFor(used: readonly TaggedFact[], lookup: MediaLookup): Evidence[] {
  const byKey = new Map<string, Evidence>();
  for (const item of used.flatMap((source) => evidenceOf(source, lookup))) {
    const key = "ref" in item ? item.ref : item.url;
    // The first source to bring a link or asset keeps it, along with its tag.
    if (!byKey.has(key)) byKey.set(key, item);
  }
  return [...byKey.values()].slice(0, MOST_EVIDENCE);
}

export function isPublicLink(text: string): boolean {
  return /^https?:\/\//i.test(text);
}

function evidenceOf({ id, kind, text, url, tag: source_tag }: TaggedFact, lookup: MediaLookup): Evidence[] {
  if (id === undefined) return [];
  const media = lookup.mediaOf(id);
  const label = sanitizeLabel(text, 40);
  const assets = media.flatMap((ref): Evidence[] => {
    const asset_id = ref.slice(ASSET_PREFIX.length);
    const asset = ref.startsWith(ASSET_PREFIX) ? lookup.assetOf(asset_id) : undefined;
    if (!asset) return [];
    const { name, mime } = asset;
    return [{ kind: "image", label: cutText(name, 80), ref, asset_id, ...(mime && { mime }), source_tag }];
  });
  const links = media
    .filter(isPublicLink)
    .map((link): Evidence => ({ kind: IMAGE_LINK.test(link) ? "image" : "link", label, url: link, source_tag }));
  // For other kinds the card's own page is not offered, though links among its media are.
  const hasPage = url !== undefined && (kind === "policy" || kind === "product");
  return [...assets, ...links, ...(hasPage ? [{ kind: "link" as const, label, url, source_tag }] : [])];
}

function matcherOf(figure: string): RegExp {
  const literal = RegExp.escape(figure);
  // A bare number may touch a unit but not more digits: "30" matches "30days", not "130", "300" or
  // "2.30". A figure with letters must stand alone, so "usb3" doesn't match "usb30". Without the
  // `g` flag, `test` keeps no position between sources.
  return new RegExp(/^[\d.,]+$/.test(figure) ? `(?<![\\d.,])${literal}(?!\\d)` : `(?<![a-z\\d])${literal}(?![a-z\\d])`);
}

function plain(text: string): string {
  return text.normalize("NFKC").toLowerCase();
}
