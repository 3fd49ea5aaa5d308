/*
 * Wraps an approval bus so that approvals of setup cards run through the `SetupCards` of the
 * card's workspace, which saves the values before it calls back to decide. Other actions, other
 * kinds of cards and mixed batches go to the original bus as they came. A batch of nothing but
 * setup cards is worked through one by one.
 */
import type { ApprovalItem, DecisionAction, DecisionInput } from "@plenvaro/contracts";
import { type ApprovalBusImpl, TxnError } from "@plenvaro/txn";
import { SETUP_CARD } from "./names.ts";
import type { SetupCards } from "./setup-cards.ts";
import { SetupCardError } from "./setup-target.ts";

/** The same bus, on which a setup card is only approved once what it asks for has been saved. */
export function guardingSetupCards(
  bus: ApprovalBusImpl,
  setupOf: (workspace_id: string) => Promise<SetupCards>,
): ApprovalBusImpl {
  const guarded = (id: string, action: DecisionAction): ApprovalItem | undefined => {
    const card = action === "approve" || action === "approve_edited" ? bus.get(id) : undefined;
    return card?.kind === SETUP_CARD ? card : undefined;
  };
  const approve = async (card: ApprovalItem, by: string, input: DecisionInput): Promise<ApprovalItem> => {
    const cards = await setupOf(card.workspace_id);
    try {
      // The callback has to use the original `bus`. The wrapper's own `decide` would queue a
      // second step behind the one that waits for it, and neither would end.
      return await cards.approve(card.id, by, input, () => bus.decide(card.id, by, input));
    } catch (error) {
      if (!(error instanceof SetupCardError)) throw error;
      throw new TxnError(error.code === "unknown_target" ? "not_found" : error.code, error.message);
    }
  };
  return {
    ...bus,
    async decide(id, by, input) {
      const card = guarded(id, input.action);
      return card ? approve(card, by, input) : bus.decide(id, by, input);
    },
    async decideBatch(entries, by, input) {
      const setupCards = entries.flatMap(({ id }) => guarded(id, input.action) ?? []);
      // The bus refuses a batch of several kinds.
      if (setupCards.length === 0 || setupCards.length < entries.length) return bus.decideBatch(entries, by, input);
      const results: Awaited<ReturnType<ApprovalBusImpl["decideBatch"]>> = [];
      for (const [index, card] of setupCards.entries()) {
        // Equal lengths mean that `flatMap` dropped no entry, so the index still pairs each card
        // with its own token.
        const decision_token = entries[index]?.decision_token ?? "";
        try {
          results.push({ id: card.id, item: await approve(card, by, { ...input, decision_token, via: "batch" }) });
        } catch (error) {
          if (!(error instanceof TxnError)) throw error;
          // A refused card becomes its own result and the next ones still run. Any other error
          // ends the loop, while earlier cards stay decided.
          results.push({ id: card.id, error });
        }
      }
      return results;
    },
  };
}
