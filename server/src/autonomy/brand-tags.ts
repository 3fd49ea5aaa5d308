/*
 * Gives one brand its view of the tag ledger and links it to the brand's cards, events and
 * notifications. For a new card, examine finds the tag and returns a gate case that reads the
 * policy later, when the card is judged. Decided cards come back through followCard, which can
 * demote a tag, and answers to promotion questions through followAnswer. The ledger's file is
 * shared by all brands, so workspace_id goes along with the queries.
 */
import { OPEN_APPROVAL_STATES, type ApprovalInput, type ApprovalItem, type Recipient } from "@plenvaro/contracts";
import { AUTONOMY_PROMOTION_CARD_KIND } from "@plenvaro/contracts/cards";
import type { GateCase } from "@plenvaro/txn";
import type { Brand } from "../assembly/brand.ts";
import { notifications } from "../notifications/feature.ts";
import { TagAutonomyGate } from "./gate.ts";
import { createAutonomyTagLedger } from "./ledger/ledger.ts";
import { AUTONOMY_FILE } from "./ledger/migrations.ts";
import type { TagRef } from "./ledger/records.ts";
import { applyPromotionAnswer } from "./promotion/answers.ts";
import { followTaggedCard } from "./promotion/breaker.ts";
import type { DemotionDeps } from "./promotion/demotion.ts";
import { suggestEligiblePromotions } from "./promotion/suggestions.ts";
import { createTagDesk } from "./tag-desk.ts";
import { modelFor } from "./tags/brand-classifier.ts";
import { cardTextOf } from "./tags/card-text.ts";
import { classifyCard } from "./tags/classify.ts";
import { hasHardCeiling, labelOf, TAXONOMY } from "./tags/taxonomy.ts";

export type BrandTags = ReturnType<typeof createBrandTags>;

/** Joins the tag ledger to one brand's cards, people and model. */
export function createBrandTags(brand: Brand) {
  const { id: workspace_id, server, clock } = brand;
  const ledger = createAutonomyTagLedger(server.openStore(AUTONOMY_FILE));
  // Done before the gate exists, so rows whose card can't be found are dealt with before any new
  // card is judged.
  ledger.dropRowOfLostCard(workspace_id, (card_id) => brand.cards.get(card_id) !== undefined);
  const gate = new TagAutonomyGate({ ledger, clock });

  function recipientFor(role_id: string): Recipient {
    // When several people hold the role, only the first one listed is asked.
    const [holder] = server.roles.assignments.listByRole(role_id, { workspace_id });
    if (holder) return { person: holder.person_id, via: "role_holder", assignment_id: holder.id };
    const owner = brand.anchor();
    // Without a holder the question goes to the brand's anchor, and without that to the person of
    // the server's startup, in which case there is no assignment id.
    return { person: (owner ?? server.startup).person_id, via: "owner", assignment_id: owner?.assignment.id };
  }

  function alert(person_id: string, { role_id, tag_key }: TagRef, news: string): void {
    const text = `「${labelOf(tag_key, TAXONOMY.nodesForRole(role_id))}」这一类${news}`;
    const key = `autonomy:${role_id}:${tag_key}`;
    server.shared(notifications).notify({ workspace_id, person_id, category: "alert", text, key });
  }

  // Bound because it is handed on as a bare function, and a method taken off its object loses its
  // this.
  const appendEvent = brand.events.append.bind(brand.events);
  const demotion: DemotionDeps = {
    ledger,
    appendEvent,
    onHighPrioritySignal(tag) {
      const holders = server.roles.assignments.listByRole(tag.role_id, { workspace_id });
      // The first holder is both the recipient and in the list, and the set keeps that person from
      // being told twice. With holders A and B and tag.by being A, only B gets the alert. A role
      // without holders still reaches the fallback recipient.
      const people = new Set([recipientFor(tag.role_id).person, ...holders.map(({ person_id }) => person_id)]);
      for (const person of people) if (person !== tag.by) alert(person, tag, "不再自动办了，每张都会先问人。");
    },
  };

  return {
    ledger,
    desk: createTagDesk(brand, demotion),

    async examine(input: ApprovalInput, role_id: string, mayPassAlone: boolean): Promise<GateCase> {
      const nodes = TAXONOMY.nodesForRole(role_id);
      // Where a person decides in any case, the keyword rules are good enough and cost no model call.
      const classification = await classifyCard(
        cardTextOf(input),
        nodes,
        mayPassAlone ? modelFor(brand, input) : undefined,
      );
      // The ceiling depends on the tag, so it can be looked up only after the card is classified.
      const hard_ceiling = hasHardCeiling(classification.tag_key, nodes);
      return gate.caseOf({ workspace_id, role_id, hard_ceiling }, classification);
    },

    // The demotion hooks go along, so a tag that this card brings down also alerts its people.
    followCard: (card: ApprovalItem): void => followTaggedCard(demotion, card, clock.now()),

    followAnswer(card: ApprovalItem): void {
      const answered = applyPromotionAnswer(ledger, card);
      // A card that isn't an answer to a promotion gives nothing here. The decision is needed
      // below to name who acted.
      if (!answered || !card.decision) return;
      const { effect, policy } = answered;
      // The yes came too late to change the policy, so the person who gave it is told and no event
      // is written.
      if (effect === "overtaken")
        return alert(card.decision.by, policy, "在问你之后被收回、锁定或报告过问题，这次同意没有生效。");
      const { role_id, tag_key, min_confidence, daily_cap } = policy;
      // The event carries the confidence and the daily cap of the policy as answered, so the log
      // shows on what terms the tag was changed.
      appendEvent({
        type: `autonomy.tag_${effect}`,
        actor: { kind: "person", id: card.decision.by },
        subject: { type: "role", id: `${role_id}:${tag_key}` },
        payload: { role_id, tag_key, card_id: card.id, min_confidence, daily_cap },
      });
    },

    suggestPromotions: () =>
      suggestEligiblePromotions({
        workspace_id,
        role_ids: ledger.listPolicies(workspace_id).map(({ role_id }) => role_id),
        ledger,
        taxonomy: TAXONOMY,
        approvals: { create: (card) => brand.cards.propose(card) },
        // Deferred questions are listed with the open ones, so a question that was put off still
        // counts as asked.
        listOpenCards: () =>
          brand.cards.list({ kind: AUTONOMY_PROMOTION_CARD_KIND, state: [...OPEN_APPROVAL_STATES, "deferred"] }),
        now: clock.now(),
        appendEvent,
        recipientFor,
      }),
  };
}
