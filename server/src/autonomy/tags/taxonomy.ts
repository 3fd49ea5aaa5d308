import { baseRoleId } from "@plenvaro/contracts/team";
import { DTC_SUPPORT_TAGS } from "./dtc-support-tags.ts";

export type TagLevel = 1 | 2 | 3;

/** One kind of card that a role makes. */
export interface TaxonomyNode {
  /** Dotted, with as many parts as its level. */
  key: string;
  level: TagLevel;
  label: string;
  parent_key?: string;
  /** Its cards always go to a person, and so do those of every tag below it. */
  hard_ceiling?: true;
  description?: string;
  /** For the keyword rules. */
  keywords?: string[];
}

export type RawTaxonomyNode = Omit<TaxonomyNode, "hard_ceiling"> & { hard_ceiling?: boolean };

export interface Taxonomy {
  /** Empty for a role whose cards are not tagged. */
  nodesForRole(role_id: string): readonly TaxonomyNode[];
}

export interface HierarchyKeys {
  l1: string;
  l2: string;
  l3: string;
}

/** The first part of the keys of cards that fit no node. */
export const UNCLASSIFIED = "unclassified";

const NODES_BY_ROLE = new Map([["dtc.support", DTC_SUPPORT_TAGS.map(toNode)]]);

/** A company's copy of a role, and a split role's heir, have the tags of the original and a record of their own. */
export const TAXONOMY: Taxonomy = {
  nodesForRole: (role_id) => NODES_BY_ROLE.get(baseRoleId(role_id)) ?? [],
};

export function toNode(raw: RawTaxonomyNode): TaxonomyNode {
  const parent_key = raw.parent_key?.trim();
  return {
    key: raw.key.trim(),
    level: raw.level,
    label: raw.label,
    ...(parent_key && { parent_key }),
    ...(raw.hard_ceiling === true && { hard_ceiling: true }),
    ...(raw.description !== undefined && { description: raw.description }),
    ...(raw.keywords && { keywords: [...raw.keywords] }),
  };
}

export function partsOf(tag_key: string): string[] {
  return tag_key.trim().split(".").filter(Boolean);
}

/** Shortest first, without the key itself. */
export function ancestorKeysOf(tag_key: string): string[] {
  const parts = partsOf(tag_key);
  return parts.slice(1).map((_, index) => parts.slice(0, index + 1).join("."));
}

export function hierarchyKeysOf(tag_key: string, node?: TaxonomyNode, nodes?: readonly TaxonomyNode[]): HierarchyKeys {
  const key = tag_key.trim();
  const parts = partsOf(key);
  const [first, second] = parts;
  const firstTwo = parts.slice(0, 2).join(".");
  if (first !== undefined && parts.length >= 3) return { l1: first, l2: firstTwo, l3: key };
  if (node && nodes && node.level > 1) {
    const parent = nodes.find((other) => other.key === node.parent_key);
    return node.level === 3
      ? { l1: parent?.parent_key ?? first ?? key, l2: parent?.key ?? firstTwo, l3: key }
      : { l1: parent?.key ?? first ?? key, l2: key, l3: `${key}.other` };
  }
  const l1 = first ?? UNCLASSIFIED;
  const l2 = `${l1}.${second ?? "other"}`;
  return { l1, l2, l3: `${l2}.other` };
}

export function topParentKeys(node: TaxonomyNode): { l1_key: string; l2_key?: string; l3_key?: string } {
  const { key, level, parent_key } = node;
  const [l1_key = key, second = "other"] = partsOf(key);
  if (level === 1) return { l1_key };
  if (level === 2) return { l1_key: parent_key ?? l1_key, l2_key: key };
  return { l1_key, l2_key: parent_key ?? `${l1_key}.${second}`, l3_key: key };
}

/** A ceiling reaches down to the rest that no node names, and holds for whatever fits no node at all. */
export function hasHardCeiling(tag_key: string, nodes: readonly TaxonomyNode[]): boolean {
  const node = nodes.find(({ key }) => key === tag_key);
  const line = new Set([tag_key, ...ancestorKeysOf(tag_key), ...Object.values(node ? topParentKeys(node) : {})]);
  return line.has(UNCLASSIFIED) || nodes.some(({ key, hard_ceiling }) => hard_ceiling && line.has(key));
}

/** The key itself where no node has it. */
export function labelOf(tag_key: string, nodes: readonly TaxonomyNode[]): string {
  return nodes.find(({ key }) => key === tag_key)?.label ?? tag_key;
}
