import { changeReferenceOf, membersOf, textOf, type CardContent } from "@plenvaro/contracts/cards";
import type { ChangeKinds } from "../change-executor.ts";

/** Whether the cards of a kind are drafts, and how one of them can be written again. */
export type DraftCoverage =
  /** As a single card. */
  | { how: "rewriter" }
  /** Only by another run of the agent. */
  | { how: "rerun" }
  /** Not yet. */
  | { how: "gap"; why: string }
  | { how: "not_draft" };

/** A card of a kind that isn't named here is no draft. Change kinds say it themselves, in their `draft`. */
export const APPROVAL_KIND_COVERAGE: ReadonlyMap<
  string,
  DraftCoverage | { how: "by_form" } | { how: "by_change_kind" }
> = new Map([
  ["outbound_draft", { how: "by_form" }],
  ["staged_change", { how: "by_change_kind" }],
]);

export function isDraftCard(item: CardContent, kinds: ChangeKinds): boolean {
  return coverageOf(item, kinds).how !== "not_draft";
}

export function isRestageableDraft(item: CardContent, kinds: ChangeKinds): boolean {
  const { how } = coverageOf(item, kinds);
  if (how !== "by_form") return how === "rewriter";
  return Boolean(textOf(membersOf(membersOf(item.payload).body).text)?.trim());
}

/** Why a draft can't be written again as a single card. Nothing where it can, or is no draft. */
export function restageHoldReason(item: CardContent, kinds: ChangeKinds): string | undefined {
  if (!isDraftCard(item, kinds) || isRestageableDraft(item, kinds)) return undefined;
  const coverage = coverageOf(item, kinds);
  if (coverage.how === "rerun") return "这一类稿子是 AI 运行出的，重新出稿要交回那件事重跑，先不开";
  if (coverage.how === "gap") return `这一类目前没有单张重写（${coverage.why}），先不开`;
  return "这一类目前不能单张重新审";
}

function coverageOf(item: CardContent, kinds: ChangeKinds): DraftCoverage | { how: "by_form" } {
  const coverage = APPROVAL_KIND_COVERAGE.get(item.kind) ?? { how: "not_draft" };
  if (coverage.how !== "by_change_kind") return coverage;
  const change = changeReferenceOf(item);
  return (change && kinds.get(change.kind)?.draft) ?? { how: "not_draft" };
}
