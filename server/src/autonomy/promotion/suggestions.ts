/*
 * Asks people whether a tag that has proved itself may run without them. Candidates come from the
 * ledger's digests, nodeToAskAbout drops those that can't or shouldn't be asked about now, and the
 * rest each get a card, a note of its id in the policy and an event. Nothing is promoted here:
 * that waits for the answer to the card. The tags are handled one after another, so a failure ends
 * the run but leaves the cards already raised.
 */
import type { ApprovalInput, ApprovalItem, EventInput, Recipient } from "@plenvaro/contracts";
import { AUTONOMY_PROMOTION_CARD_KIND, isAutonomyPromotionPayload } from "@plenvaro/contracts/cards";
import type { AutonomyTagLedger } from "../ledger/ledger.ts";
import { DEFAULT_AUTONOMY_PROMOTION_THRESHOLDS as DEFAULTS, isCoolingDown } from "../ledger/records.ts";
import type { TagRef, TagStats } from "../ledger/records.ts";
import { AUTONOMY_ACTOR, questionTo } from "../question-card.ts";
import { findPromotableTags } from "../review/tag-digests.ts";
import { hasHardCeiling, type Taxonomy, type TaxonomyNode } from "../tags/taxonomy.ts";

export interface SuggestionInput {
  workspace_id: string;
  role_ids: readonly string[];
  ledger: AutonomyTagLedger;
  taxonomy: Taxonomy;
  approvals: { create(input: ApprovalInput): Promise<ApprovalItem> };
  listOpenCards(workspace_id: string): ApprovalItem[];
  now: string;
  appendEvent(event: EventInput): unknown;
  recipientFor(role_id: string): Recipient;
}

/**
 * answerOf reads these ids. "promote" is also what it assumes when no option was picked, and an id
 * it doesn't know counts as "later", so a renamed id changes what an answer does.
 */
export const PROMOTION_OPTIONS = [
  { id: "promote", label: "以后自动做" },
  { id: "later", label: `继续问我，${DEFAULTS.cooldown_days} 天后再提` },
  { id: "lock", label: "一直问我，不要再提" },
] as const;

/** Raises one card for each tag that has earned the question. Gives their ids. */
export async function suggestEligiblePromotions(input: SuggestionInput): Promise<{ card_ids: string[] }> {
  const { workspace_id, ledger, now } = input;
  const card_ids: string[] = [];
  for (const { role_id, tag_key } of findPromotableTags(ledger, workspace_id)) {
    const tag = { workspace_id, role_id, tag_key };
    const node = nodeToAskAbout(input, tag);
    if (!node) continue;
    const { stats } = ledger.getTagStats(workspace_id, role_id, tag_key);
    const { id: card_id } = await input.approvals.create(promotionCard(tag, node, stats, input.recipientFor(role_id)));
    // Can only follow the creation, which yields the id. If the run breaks off in between, the
    // open card itself still keeps the next run from asking again.
    ledger.setPromotionCardId({ ...tag, card_id, at: now });
    input.appendEvent({
      schema_version: 1,
      workspace_id,
      type: "autonomy.promotion_suggested",
      actor: AUTONOMY_ACTOR,
      subject: { type: "role", id: `${role_id}:${tag_key}` },
      correlation: { trace_id: `tr_autonomy_promotion_${now}` },
      payload: { role_id, tag_key, card_id, ...stats },
    });
    card_ids.push(card_id);
  }
  return { card_ids };
}

/** A catch-all such as "order.shipping.other" has no node: nobody could tell what they would be handing over. */
function nodeToAskAbout(input: SuggestionInput, { workspace_id, role_id, tag_key }: TagRef): TaxonomyNode | undefined {
  // The taxonomy is looked up by role, so the same key may be open to the question in one role and
  // not in another.
  const nodes = input.taxonomy.nodesForRole(role_id);
  const policy = input.ledger.getPolicy(workspace_id, role_id, tag_key);
  if (!policy || !input.role_ids.includes(role_id)) return undefined;
  // A tag with a ceiling is left out because a yes could not be honoured: applyPromotionAnswer
  // would call it overtaken.
  if (isCoolingDown(policy, input.now) || hasHardCeiling(tag_key, nodes)) return undefined;
  // Compares role as well as tag, since two roles in a brand can each have an open question about
  // the same key.
  const isAsked = input
    .listOpenCards(workspace_id)
    .some(
      (card) =>
        card.role_id === role_id && isAutonomyPromotionPayload(card.payload) && card.payload.tag_key === tag_key,
    );
  // The key must match exactly; a node further up doesn't stand in for a missing one.
  return isAsked ? undefined : nodes.find(({ key }) => key === tag_key);
}

/**
 * The dedupe key is built from brand, role and tag alone, so it is the same each time this
 * question is raised.
 */
function promotionCard(tag: TagRef, node: TaxonomyNode, stats: TagStats, recipient: Recipient): ApprovalInput {
  const { workspace_id, role_id, tag_key } = tag;
  // The cap appears in the summary and both terms in the payload. The answer takes its terms from
  // that payload, so a card still open when the defaults change keeps the figures it was made
  // with.
  const { default_min_confidence: min_confidence, default_daily_cap: daily_cap } = DEFAULTS;
  return {
    ...questionTo(recipient),
    workspace_id,
    role_id,
    dedupe_key: `${workspace_id}:autonomy_promotion:${role_id}:${tag_key}`,
    subject: { object: { type: "role", id: `${role_id}:${tag_key}` } },
    title: `「${node.label}」这一类，以后不用再问你吗？`,
    summary: `最近 ${stats.total_samples} 张里有 ${stats.clean_passes} 张没改或几乎没改就批了。同意以后，这个品牌里担这项职责的 AI 有把握时直接办，每天最多 ${daily_cap} 张；随时能收回。`,
    options: [...PROMOTION_OPTIONS],
    payload: {
      form: AUTONOMY_PROMOTION_CARD_KIND,
      tag_key,
      stats: { ...stats },
      min_confidence,
      daily_cap,
      detail_lines: [
        `算在这一类里的卡：${node.description ?? node.label}`,
        "照样问你的：带退款、投诉这类风险的，AI 没把握的，超出授权的，还有动作仍在 L1 的岗位",
        "这一类里有一张被驳回或大改，或者有人报告出了问题，就自动收回",
      ],
    },
  };
}
