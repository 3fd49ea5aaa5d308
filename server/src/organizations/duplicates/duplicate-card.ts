/*
 * Turns a pair of lookalike catalog objects into an approval card for the owners. The pair's id
 * serves as both the question's id and the card's dedupe key, which ties the card to the stored
 * decision. The question travels in the payload, so the decision can be carried out later without
 * finding the pair again.
 */
import { createHash } from "node:crypto";
import type { DuplicateDecision } from "@plenvaro/api";
import type { OrgDuplicatePair, OrgObject, OrgObjectKind } from "@plenvaro/catalog";
import type { ApprovalInput, Recipient } from "@plenvaro/contracts";
import { ownersCard } from "../org-cards.ts";

export const DUPLICATE_CARD = "org_duplicate";

/** What a card asks: whether `drop` is to become an alias of `keep`. */
export type PairQuestion = Pick<DuplicateDecision, "id" | "kind" | "keep" | "drop">;

type Named = Pick<OrgObject, "name" | "holders">;

/**
 * Keyed by the full kind type, so a new kind doesn't compile until it has a noun.
 */
const NOUNS: Record<OrgObjectKind, string> = { range_group: "品牌", product_line: "产品线", store_range: "店铺" };

export function orgDuplicateCardText(kind: OrgObjectKind, keep: Named, drop: Named, reasons: readonly string[]) {
  return {
    title: `「${keep.name}」和「${drop.name}」是同一个${NOUNS[kind]}吗？`,
    summary: `合了就只留「${keep.name}」，另一条变成它的别名（随时能拆开）；不合就当两条，以后不再问。`,
    detail_lines: [
      `「${keep.name}」挂着 ${keep.holders ?? 0} 个岗位，「${drop.name}」挂着 ${drop.holders ?? 0} 个`,
      ...(reasons.length > 0 ? [`看着像同一个：${reasons.join("；")}`] : []),
    ],
  };
}

/** It outlasts renaming, and fits into a path whatever the two ids hold. */
export function pairIdOf({ kind, a, b }: OrgDuplicatePair): string {
  // JSON keeps the parts apart: "a" with "bc" and "ab" with "c" give different digests. Order
  // counts, so swapping a and b would give another id.
  const digest = createHash("sha256").update(JSON.stringify([kind, a.id, b.id]));
  return `dup_${digest.digest("hex").slice(0, 24)}`;
}

/** The one that more people work with stays. */
export function duplicateCard(pair: OrgDuplicatePair, owners: Recipient[]): Omit<ApprovalInput, "workspace_id"> {
  const { kind, a, b, reasons } = pair;
  // Missing holders count as 0, and a tie keeps a: 1 against 3 keeps b, 2 against 2 keeps a. The
  // id is taken from a and b instead of keep and drop, so it stays the same when the holder counts
  // shift.
  const [keep, drop] = (b.holders ?? 0) > (a.holders ?? 0) ? [b, a] : [a, b];
  const { title, summary, detail_lines } = orgDuplicateCardText(kind, keep, drop, reasons);
  const question: PairQuestion = { id: pairIdOf(pair), kind, keep: keep.id, drop: drop.id };
  return {
    ...ownersCard(owners),
    kind: DUPLICATE_CARD,
    dedupe_key: question.id,
    title,
    summary,
    proposer: { kind: "system", id: "organizations" },
    subject: { object: { type: kind, id: keep.id } },
    payload: { ...question, detail_lines },
  };
}
