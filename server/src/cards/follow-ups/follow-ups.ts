import type { Brand } from "../../assembly/brand.ts";
import { work as workFeature } from "../../work/feature.ts";
import { cards } from "../feature.ts";
import { shapeTodoOf } from "../index.ts";
import { addNoticeTodo } from "./notice-todo.ts";
import { onPlanCardDecided } from "./plan-card.ts";

export interface FollowUps {
  /** Goes by the card as it is now, and changes nothing twice. */
  onDecided(card_id: string): Promise<void>;
}

export async function createFollowUps(brand: Brand): Promise<FollowUps> {
  const { work } = await brand.use(workFeature);
  const { kinds } = brand.server.shared(cards);
  // Gives the person's assignment to that role in this brand, passing over revoked ones.
  const assignmentOf = (person_id: string, role_id: string | undefined) =>
    brand.server.roles.assignments
      .listByPerson(person_id, { workspace_id: brand.id })
      .find((held) => held.role_id === role_id && !held.revoked_at)?.id;

  return {
    async onDecided(card_id) {
      // Only the id comes in, so the card is read afresh. One that is gone is passed over quietly.
      const card = brand.cards.get(card_id);
      if (!card) return;
      addNoticeTodo({ work, assignmentOf }, card, shapeTodoOf(card, kinds));
      await onPlanCardDecided(work, card);
    },
  };
}
