/*
 * Wraps the approval bus so that decisions on boundary questions are checked before they go
 * through and their answers kept right after. Other cards pass straight to the original bus.
 */
import { type ApprovalBusImpl, TxnError } from "@plenvaro/txn";
import type { Server } from "../../assembly/server.ts";
import { boundaryAskedIn } from "./question-card.ts";
import type { SupportBoundaries } from "./support-boundaries.ts";

/** The same bus, on which a question about a boundary closes only with an answer, which counts from then on. */
export function guardingQuestions(
  bus: ApprovalBusImpl,
  server: Server,
  boundariesOf: (workspace_id: string) => Promise<SupportBoundaries>,
): ApprovalBusImpl {
  const questionIn = (id: string) => {
    const card = bus.get(id);
    return card && boundaryAskedIn(card) !== undefined ? card : undefined;
  };
  return {
    ...bus,
    async decide(id, by, input) {
      const card = questionIn(id);
      if (!card) return bus.decide(id, by, input);
      const boundaries = await boundariesOf(card.workspace_id);
      // Checked before the decision, because a card closed without a valid answer would leave the
      // boundary open with nobody asked.
      const problem = boundaries.problemWith(card, input);
      if (problem !== undefined) throw new TxnError("invalid_input", problem);
      const decided = await bus.decide(id, by, input);
      try {
        boundaries.follow(id);
      } catch (error) {
        // The decision stands, and the listener tries again.
        server.report(`keeping the answer on the card ${id}`, error);
      }
      return decided;
    },
    async decideBatch(entries, by, input) {
      // Only approvals are refused, and one question among the entries refuses the whole batch
      // before anything is decided. Other actions pass, as they choose no answer.
      const approves = input.action === "approve" || input.action === "approve_edited";
      if (approves && entries.some(({ id }) => questionIn(id))) {
        throw new TxnError("invalid_input", "业务边界要一条一条定：打开那张卡，选一个答案或者自己写。");
      }
      return bus.decideBatch(entries, by, input);
    },
  };
}
