import { rangeKey } from "@plenvaro/roles";
import { normalizeName } from "./names.ts";
import type { OrgMatch, OrgObject, ProductLineObject, RangeGroupObject, StoreRangeObject } from "./objects.ts";
import { ruleCriteria } from "./rules.ts";
import { normalizeExternalId, normalizeOther, storeRangeKey } from "./store-ranges.ts";

type RangeGroup = Pick<RangeGroupObject, "name" | "members">;
type ProductLine = Pick<ProductLineObject, "parent" | "rule">;
type StoreRange = Pick<StoreRangeObject, "platform" | "external_id">;

/** Of the smaller group's members. */
const MEMBER_OVERLAP_SIMILAR = 0.5;

const NONE: OrgMatch = { verdict: "none", similarity: 0, reasons: [] };

export function matchOrgObjects(a: OrgObject, b: OrgObject): OrgMatch {
  if (a.kind === "range_group" && b.kind === "range_group") return compareRangeGroups(a, b);
  if (a.kind === "product_line" && b.kind === "product_line") return compareProductLines(a, b);
  if (a.kind === "store_range" && b.kind === "store_range") return compareStoreRanges(a, b);
  return NONE;
}

export function compareRangeGroups(a: RangeGroup, b: RangeGroup): OrgMatch {
  const name = normalizeName(a.name);
  if (name === normalizeName(b.name)) return same(`名字归一化后一样（${name}）`);
  const ofA = new Set(a.members.map(rangeKey));
  const ofB = new Map(b.members.map((member) => [rangeKey(member), member.id]));
  const shared = [...ofB].filter(([key]) => ofA.has(key)).map(([, id]) => id);
  const overlap = overlapOf(shared.length, ofA.size, ofB.size);
  if (overlap < MEMBER_OVERLAP_SIMILAR) return NONE;
  return similar(
    overlap,
    `名字不一样（「${a.name}」/「${b.name}」），但成员重合 ${pct(overlap)}（${shared.join("、")}）`,
  );
}

/** Names play no part: a line is what it selects. */
export function compareProductLines(a: ProductLine, b: ProductLine): OrgMatch {
  if (rangeKey(a.parent) !== rangeKey(b.parent) || a.rule.platform !== b.rule.platform) return NONE;
  const ofA = ruleCriteria(a.rule);
  const ofB = new Set(ruleCriteria(b.rule));
  if (ofA.length === 0 && ofB.size === 0) return same("父范围与判据都一样（都还没填判据）");
  const shared = ofA.filter((criterion) => ofB.has(criterion));
  if (shared.length === 0) return NONE;
  const place = `挂在同一个范围（${a.parent.id}）`;
  const listed = shared.join("、");
  if (shared.length === ofA.length && shared.length === ofB.size) return same(`${place}、判据一模一样（${listed}）`);
  const overlap = overlapOf(shared.length, ofA.length, ofB.size);
  return similar(overlap, `${place}、判据有重叠但不相等（都有 ${listed}，重合 ${pct(overlap)}）`);
}

export function compareStoreRanges(a: StoreRange, b: StoreRange): OrgMatch {
  if (a.platform === b.platform) {
    if (storeRangeKey(a) !== storeRangeKey(b)) return NONE;
    const what = a.platform === "amazon" ? "卖家账号 / 站点" : "店铺域名";
    return same(`同一个${what}（${normalizeExternalId(a.platform, a.external_id)}）`);
  }
  if (a.platform !== "other" && b.platform !== "other") return NONE;
  const id = normalizeOther(a.external_id);
  return id === normalizeOther(b.external_id) ? same(`同一个店铺 / 账号 id（${id}；有一边没认出是哪个平台）`) : NONE;
}

/** "same" before "similar", which can also have a similarity of 1; then the higher similarity. */
export function byCloseness(a: OrgMatch, b: OrgMatch): number {
  return Number(b.verdict === "same") - Number(a.verdict === "same") || b.similarity - a.similarity;
}

function overlapOf(shared: number, sizeA: number, sizeB: number): number {
  return shared === 0 ? 0 : Math.round((shared / Math.min(sizeA, sizeB)) * 100) / 100;
}

function pct(share: number): string {
  return `${Math.round(share * 100)}%`;
}

function same(reason: string): OrgMatch {
  return { verdict: "same", similarity: 1, reasons: [reason] };
}

function similar(similarity: number, reason: string): OrgMatch {
  return { verdict: "similar", similarity, reasons: [reason] };
}
