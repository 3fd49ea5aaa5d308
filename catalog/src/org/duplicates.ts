import { rangeKey } from "@plenvaro/roles";
import { byCloseness, matchOrgObjects } from "./compare.ts";
import { normalizeName } from "./names.ts";
import { compareText, type OrgMatch, type OrgObject, type OrgObjectKind } from "./objects.ts";
import { ruleCriteria } from "./rules.ts";
import { storeRangeKey } from "./store-ranges.ts";

interface Likeness extends OrgMatch {
  verdict: "same" | "similar";
}

export interface OrgSimilarHit extends Likeness {
  id: string;
  kind: OrgObjectKind;
  name: string;
  created_by?: string;
  holders: number;
}

export interface OrgDuplicatePair extends Likeness {
  kind: OrgObjectKind;
  /** Of `a`, which is the one with the smaller id. */
  unique_key: string;
  a: OrgObject;
  b: OrgObject;
}

/** Equal for two objects that are the same. */
export function orgUniqueKey(object: OrgObject): string {
  switch (object.kind) {
    case "range_group":
      return `range_group:${normalizeName(object.name)}`;
    case "product_line":
      return `product_line:${rangeKey(object.parent)}:${object.rule.platform}:${ruleCriteria(object.rule).join("|")}`;
    case "store_range":
      return storeRangeKey(object);
  }
}

/** For the check before something is created, best first. `exclude_id` is the object that is being edited. */
export function findOrgSimilar(
  candidate: OrgObject,
  existing: readonly OrgObject[],
  { exclude_id, limit }: { exclude_id?: string; limit?: number } = {},
): OrgSimilarHit[] {
  const hits = existing.flatMap((other): OrgSimilarHit[] => {
    const { id, kind, name, created_by, holders = 0 } = other;
    const likeness = id === exclude_id ? undefined : likenessOf(candidate, other);
    return likeness ? [{ id, kind, name, ...likeness, ...(created_by && { created_by }), holders }] : [];
  });
  return hits.toSorted((a, b) => byCloseness(a, b) || compareText(a.name, b.name)).slice(0, limit);
}

export function findOrgDuplicatePairs(
  existing: readonly OrgObject[],
  { limit }: { limit?: number } = {},
): OrgDuplicatePair[] {
  const byId = existing.toSorted((a, b) => compareText(a.id, b.id));
  const pairs = byId.flatMap((a, index) =>
    byId.slice(index + 1).flatMap((b): OrgDuplicatePair[] => {
      const likeness = likenessOf(a, b);
      return likeness ? [{ kind: a.kind, unique_key: orgUniqueKey(a), a, b, ...likeness }] : [];
    }),
  );
  const idsOf = ({ a, b }: OrgDuplicatePair) => `${a.id}|${b.id}`;
  return pairs
    .toSorted((x, y) => compareText(x.kind, y.kind) || byCloseness(x, y) || compareText(idsOf(x), idsOf(y)))
    .slice(0, limit);
}

function likenessOf(a: OrgObject, b: OrgObject): Likeness | undefined {
  const { verdict, ...match } = matchOrgObjects(a, b);
  return verdict === "none" ? undefined : { verdict, ...match };
}
