import type { ProductLine, ProductLineRule, RangeGroup, RoleStore } from "@plenvaro/roles";
import type { OrgObjectKind } from "./objects.ts";
import { unionRule } from "./rules.ts";

type Merging = "get" | "update" | "supersede";

export interface MergeStore {
  rangeGroups: Pick<RoleStore["rangeGroups"], Merging>;
  productLines: Pick<RoleStore["productLines"], Merging>;
}

export interface MergeInput {
  kind: OrgObjectKind;
  keep: string;
  drop: string;
  /** The kept one's, when nothing is said. */
  name?: string;
  origin?: (RangeGroup | ProductLine)["origin"];
}

export interface MergeResult extends Required<Omit<MergeInput, "origin">> {
  /** Of a range group: how many it has now. */
  members?: number;
  /** Of a product line. */
  platform?: ProductLineRule["platform"];
}

/**
 * The kept object absorbs the dropped one, which stays in its store as an alias. Nothing happens when one of them is
 * missing or both are the same. The caller sees to it that it may touch both.
 */
export function mergeOrgPair(store: MergeStore, input: MergeInput): MergeResult | undefined {
  const { kind, keep, drop, name = keep } = input;
  if (keep === drop) return undefined;
  if (kind === "range_group") return mergeRangeGroups(store.rangeGroups, input);
  if (kind === "product_line") return mergeProductLines(store.productLines, input);
  // Store ranges are derived, so there is nothing to write.
  return { kind, keep, drop, name };
}

function mergeRangeGroups(groups: MergeStore["rangeGroups"], input: MergeInput): MergeResult | undefined {
  const { kind, keep, drop, origin } = input;
  const [kept, dropped] = [groups.get(keep), groups.get(drop)];
  if (!kept || !dropped) return undefined;
  const name = input.name ?? kept.name;
  const merged = groups.update(keep, {
    name,
    members: [...kept.members, ...dropped.members],
    ...(origin && { origin }),
  });
  groups.supersede(drop, keep);
  return { kind, keep, drop, name, members: merged.members.length };
}

function mergeProductLines(lines: MergeStore["productLines"], input: MergeInput): MergeResult | undefined {
  const { kind, keep, drop, origin } = input;
  const [kept, dropped] = [lines.get(keep), lines.get(drop)];
  if (!kept || !dropped) return undefined;
  const name = input.name ?? kept.name;
  const rule = unionRule(kept.rule, dropped.rule);
  lines.update(keep, { name, rule, ...(origin && { origin }) });
  lines.supersede(drop, keep);
  return { kind, keep, drop, name, platform: rule.platform };
}
