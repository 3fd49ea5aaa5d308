/*
 * Decides which published content items suit a brand and builds the card that offers one. The
 * checks look at an item's kind, at the positions in the brand's chart, at both scans, and at
 * whether two versions share a major line. None of them calls another, and the card takes the
 * version in use and the scan result as arguments, so a caller has to work those out first.
 */
import { type ContentItem, type ContentStore, scanContentFiles } from "@plenvaro/skills/content";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../../organizations/feature.ts";
import { CONTENT_UPDATE_CARD_KIND } from "../card-kinds.ts";
import { type ContentCard, ownerOf } from "../cards.ts";
import { versionKey } from "../packs.ts";

export function isSupported({ kind }: ContentItem): boolean {
  return kind === "skill";
}

/** An item that names positions is for the brands that have one of them. */
export function isEnabledFor({ id, server }: Brand, { positions = [] }: ContentItem): boolean {
  const chart = server.shared(organizations).chartOf(id);
  return positions.length === 0 || positions.some((position_id) => chart.positionFor(position_id));
}

/** The publisher's review has to say so, and our own scan too. */
export function isScanClean(store: ContentStore, item: ContentItem): boolean {
  const files = store.itemFiles(item);
  // Files that the store can't give count as a failed scan.
  return item.review.scan_hits === 0 && files !== undefined && scanContentFiles(files).length === 0;
}

/** Below 1.0.0 the first number that is not 0 counts as the major. */
export function sameMajorLine(from: string | undefined, to: string): boolean {
  const [old, next] = [from ?? "", to].map((version) =>
    /^v?(\d+)\.(\d+)\.(\d+)/.exec(version.trim())?.slice(1).map(Number),
  );
  if (!old || !next) return false;
  // The last index is accepted even for 0, so 0.0.0 compares all three numbers. From 0.3.1,
  // leading is 1 and 0.3 has to match: 0.3.9 does, 0.4.0 doesn't.
  const leading = old.findIndex((number, index) => number !== 0 || index === old.length - 1);
  return old.slice(0, leading + 1).every((number, index) => number === next[index]);
}

export function updateCard(brand: Brand, item: ContentItem, inUse: string | undefined, isClean: boolean): ContentCard {
  const { id: item_id, name, title, summary, version: to_version } = item;
  return {
    key: versionKey(item),
    kind: CONTENT_UPDATE_CARD_KIND,
    title: inUse === undefined ? `有一本新技能：${title}` : `「${title}」可以从 ${inUse} 更新到 ${to_version}`,
    summary: isClean ? summary : `${summary}\n检查时发现了可疑的内容，先看看改动再定。`,
    payload: { form: "content_update", item_id, name, from_version: inUse ?? null, to_version, scan_clean: isClean },
    recipients: [{ person: ownerOf(brand), via: "owner" }],
  };
}
