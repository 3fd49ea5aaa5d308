import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { DecisionAction } from "@plenvaro/contracts";
import type { ApprovalBusImpl } from "@plenvaro/txn";
import type { Server } from "../assembly/server.ts";
import { isPromotionCard, LESSON_CARD } from "./card-kinds.ts";
import type { Learning } from "./learning.ts";

/**
 * The same bus, on which only an owner approves a promotion, and a rule is in force by the time that its decision is
 * answered. A batch, and a decision that a crash cut off, take effect through the listener.
 */
export function guardingLearningCards(
  bus: ApprovalBusImpl,
  server: Server,
  learningOf: (workspace_id: string) => Promise<Learning>,
): ApprovalBusImpl {
  function assertMayDecide(id: string, person_id: string, action: DecisionAction): void {
    const card = action === "approve" || action === "approve_edited" ? bus.get(id) : undefined;
    if (!card || !isPromotionCard(card)) return;
    if (holdsOwnerRole(server, { person_id, workspace_id: card.workspace_id })) return;
    throw new ApiError("forbidden", "推广以后大家都会用到，只有这个品牌的所有者能批准");
  }

  return {
    ...bus,
    async decide(id, by, input) {
      assertMayDecide(id, by, input.action);
      const card = await bus.decide(id, by, input);
      if (card.kind !== LESSON_CARD && !isPromotionCard(card)) return card;
      // The decision stands either way, and the listener tries again.
      await learningOf(card.workspace_id)
        .then((module) => module.followCard(id))
        .catch((error: unknown) => server.report(`applying the card ${id}`, error));
      return card;
    },
    async decideBatch(entries, by, input) {
      for (const { id } of entries) assertMayDecide(id, by, input.action);
      return bus.decideBatch(entries, by, input);
    },
  };
}
