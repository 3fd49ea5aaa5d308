/*
 * Wraps an approval bus so that approving a digest card first checks whether the person may apply
 * updates for the card's position. Single and batch decisions both go through `refusalOf`, and
 * what it doesn't refuse is handed to the original bus. A refused single decision throws, while in
 * a batch it becomes that entry's error and the others go on.
 */
import { type ApprovalBusImpl, TxnError } from "@plenvaro/txn";
import type { Server } from "../../assembly/server.ts";
import { CONTENT_DIGEST_CARD_KIND } from "../card-kinds.ts";

/** Holding a digest card is not enough to approve it: its recipient may have lost the right since it was raised. */
export function guardingDigests(bus: ApprovalBusImpl, server: Server): ApprovalBusImpl {
  async function refusalOf(id: string, by: string, action: string): Promise<TxnError | undefined> {
    // Other actions, such as a rejection, skip the lookup and need no right. An id without a card
    // isn't refused here either, so the bus deals with it.
    const card = action === "approve" || action === "approve_edited" ? bus.get(id) : undefined;
    if (card?.kind !== CONTENT_DIGEST_CARD_KIND) return undefined;
    const { canApply } = await import("./rights.ts");
    const verdict = canApply(server.brands.forWorkspace(card.workspace_id), card.subject.object.id, by);
    return verdict.ok ? undefined : new TxnError("forbidden", verdict.reason);
  }

  return {
    ...bus,
    async decide(id, by, input) {
      const refusal = await refusalOf(id, by, input.action);
      if (refusal) throw refusal;
      return bus.decide(id, by, input);
    },
    async decideBatch(entries, by, input) {
      const refusals = await Promise.all(entries.map(({ id }) => refusalOf(id, by, input.action)));
      const decided = await bus.decideBatch(
        entries.filter((_, index) => !refusals[index]),
        by,
        input,
      );
      // Puts the results back in the order of the entries. If B of A, B and C is refused, the bus
      // gets A and C, and its two results are taken in turn around B's error. This relies on the
      // bus answering in the order it was given.
      return entries.flatMap(({ id }, index) => {
        const error = refusals[index];
        return error ? { id, error } : (decided.shift() ?? []);
      });
    },
  };
}
