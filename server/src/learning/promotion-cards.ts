/*
 * Asks weekly whether a personal rule should hold more widely, and puts an approved one into
 * force. Proposals are drawn from the pool's lessons, less those asked about before, and each
 * travels as its card's payload. On approval the rule goes into the skill registry, then into
 * memory, and last the card is noted as applied, which keeps a second call from repeating it.
 */
import { type ApprovalItem, isApprovedApproval } from "@plenvaro/contracts";
import { MemoryLayerBudgetError } from "@plenvaro/knowledge";
import { applyPromotion, type Promotion, type PromotionCard, weeklyPromotions } from "@plenvaro/learning";
import { memory } from "../memory/feature.ts";
import { isPromotionCard, PROMOTION_CARD } from "./card-kinds.ts";
import { announce, editedTextOf, type LearningContext, learningTargetOf, raiseCard } from "./learning-context.ts";

const APPLIED = "applied";

/** A rule is asked about again only when its card ended without an answer. */
export async function proposeWeeklyPromotions(context: LearningContext, now: string): Promise<PromotionCard[]> {
  const { brand, pool, library } = context;
  const owner = learningTargetOf(brand);
  if (owner === undefined) return [];
  const keyOf = ({ skill, section_ids }: Promotion) =>
    `${brand.id}:${PROMOTION_CARD}:${skill}:${section_ids.join(",")}`;
  // Open, approved and rejected cards all count as asked; an expired or withdrawn one leaves the
  // rule free to be raised again.
  const asked = brand.cards
    .list({ kind: PROMOTION_CARD })
    .filter((card) => isPromotionCard(card) && card.state !== "expired" && card.state !== "withdrawn")
    .map(({ payload }) => payload as Promotion);
  // The key is that of the rule's oldest lesson, which may have been erased since.
  const wasAsked = (promotion: Promotion): boolean =>
    asked.some(
      (earlier) => keyOf(earlier) === keyOf(promotion) || earlier.lessons.some((id) => promotion.lessons.includes(id)),
    );

  const proposals = weeklyPromotions({
    lessons: pool.list({ workspace_id: brand.id }),
    rejectedKeys: pool.rejectedKeys(brand.id),
    now,
    from: { tier: "personal", owner },
  }).filter(({ promotion }) => !library.lessons.isPolicyTarget(promotion.skill) && !wasAsked(promotion));
  for (const { promotion, ...card } of proposals) {
    const { skill, proposed_text: text } = promotion;
    // The key names the skill and its sections rather than the text, so a reworded promotion of
    // the same sections keeps its key.
    const content = { kind: PROMOTION_CARD, payload: promotion, dedupe_key: keyOf(promotion), skill, text };
    await raiseCard(brand, owner, { ...card, ...content, heading: "从个人层推广到部门层" });
  }
  return proposals;
}

/** The rule is filed as a memory too, where people read, reword and delete it. Runs read it only in the skill. */
export async function followPromotionCard({ brand, pool, library }: LearningContext, card: ApprovalItem) {
  const { decision } = card;
  if (!decision || !isApprovedApproval(card)) return;
  const memories = await brand.use(memory);
  const workspace_id = brand.id;
  // Read after the last await on purpose. From here to the note at the end nothing yields, so two
  // calls for one card, from the bus and from the listener, cannot both get past this check in the
  // same process.
  if (pool.store.outcomeOf(workspace_id, card.id) === APPLIED) return;

  const promotion = card.payload as Promotion;
  const { skill, section_ids, to_tier: tier, lessons } = promotion;
  // The approver's wording wins over the proposed one, and the same body goes into both the skill
  // and the memory entry.
  const body = editedTextOf(card) ?? promotion.proposed_text;
  const { version } = applyPromotion(library.registry, { workspace_id, promotion, body });
  try {
    const rule = { tier, scope_id: workspace_id, skill, section_id: section_ids[0], body, lessons, at: decision.at };
    memories.recordPromoted({ ...rule, workspace_id }, { approval_item_id: card.id, approved_by: decision.by });
  } catch (error) {
    // The rule is in force without its entry.
    if (!(error instanceof MemoryLayerBudgetError)) throw error;
    brand.server.report(`filing the promoted rule of ${card.id}`, error);
  }
  announce(brand, "skill.overlay.changed", { skill, status: APPLIED, ops: 1, version }, card);
  // Noted last: any error thrown earlier leaves the card unnoted, so following it again applies
  // the rule again.
  pool.store.noteOutcome(workspace_id, card.id, APPLIED);
}
