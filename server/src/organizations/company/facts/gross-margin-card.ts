import type { GrossMargin, GrossMarginEntry } from "@plenvaro/api";
import { isMarginPct } from "@plenvaro/api/routes/company/gross-margins";
import { membersOf, textOf } from "@plenvaro/contracts/cards";

export const GROSS_MARGIN_SUBJECT = "gross_margin";

export type GrossMarginCard = ReturnType<typeof grossMarginCard>;

/** What is read of a knowledge card, whoever wrote it. */
export interface StoredFactCard {
  id: string;
  status: string;
  subject: { type: string; key?: string };
  structured?: unknown;
  owner: string;
  updated_at: string;
}

/** The same for a category or SKU however it is capitalised, which is how a margin is looked up. */
export function grossMarginKey(margin: GrossMargin): string {
  const key = keyOf(margin);
  return [GROSS_MARGIN_SUBJECT, margin.scope, ...(key === undefined ? [] : [key.toLowerCase()])].join(":");
}

export function statementOf({ scope, key = "", margin_pct }: GrossMargin): string {
  const what = { brand: "整个品牌", category: `品类「${key}」`, sku: `SKU ${key}` }[scope];
  return `${what}的毛利率是 ${margin_pct}%（负责人在公司页填写）`;
}

/** It is "internal", and no higher, so that the agents for ads and the shop can retrieve it. */
export function grossMarginCard(input: GrossMargin & { workspace_id: string; at: string; owner: string }) {
  const { workspace_id, scope, margin_pct, at, owner } = input;
  const key = keyOf(input);
  const structured = { scope, ...(key !== undefined && { key }), margin_pct };
  return {
    schema_version: 1,
    workspace_id,
    layer: "fact",
    domain: "company",
    scope: [],
    sensitivity: "internal",
    subject: { type: GROSS_MARGIN_SUBJECT, id: scope, key: grossMarginKey(input) },
    statement: statementOf(structured),
    structured,
    provenance: [{ source: "human", ref: "company-page:gross-margin", locator: "公司 → 品牌 · 毛利率", at }],
    confidence: { value: 1, state: "verified" },
    valid: { from: at },
    last_verified_at: at,
    owner,
    created_by: { kind: "person", id: owner },
  } as const;
}

/** Nothing for a card that is no active gross margin, or that somebody has edited into something else. */
export function entryOf(card: StoredFactCard): GrossMarginEntry | undefined {
  if (card.subject.type !== GROSS_MARGIN_SUBJECT || card.status !== "active") return undefined;
  const { scope, margin_pct, ...others } = membersOf(card.structured);
  if (!isMarginPct(margin_pct)) return undefined;
  const entry = { margin_pct, fact_card_id: card.id, updated_at: card.updated_at, updated_by: card.owner };
  if (scope === "brand") return { scope, ...entry };
  const key = textOf(others.key);
  return (scope === "category" || scope === "sku") && key ? { scope, key, ...entry } : undefined;
}

function keyOf({ scope, key }: GrossMargin): string | undefined {
  return scope === "brand" ? undefined : key?.trim();
}
