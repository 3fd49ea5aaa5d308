/*
 * Works out from a card's own record how the sending of an outbound draft stands. A state is
 * chosen first, then the count of attempts and the time of the last update are added; a card that
 * yields no state yields no progress at all.
 */
import type { SendProgress } from "@plenvaro/api/routes/cards/lifecycle";
import { defaultLogRedactor, isApprovedApproval, type ApprovalItem } from "@plenvaro/contracts";
import { executionOutcomeOf } from "@plenvaro/contracts/cards";

/** How a draft's send stands by its card alone. Nothing where it isn't this system that sends it. */
export function progressOfCard(card: ApprovalItem): SendProgress | undefined {
  const standing = card.kind === "outbound_draft" ? standingOf(card) : undefined;
  // Attempts by an executor marked "person:" are left out: one of those and two others give 2.
  const attempts = card.apply?.attempts.filter(({ by_executor }) => !by_executor.startsWith("person:")).length ?? 0;
  return standing && { ...standing, attempts, updated_at: card.updated_at };
}

function standingOf(card: ApprovalItem): Pick<SendProgress, "state" | "reason" | "allow"> | undefined {
  if (isApprovedApproval(card)) return { state: "queued" };
  if (card.state === "applying") return { state: "sending" };
  // A card withdrawn before any attempt has no send to report.
  if (card.state === "withdrawn") return card.apply?.attempts.length ? { state: "cancelled" } : undefined;
  const execution = executionOutcomeOf(card);
  if (!execution || execution.outcome === "demo") return undefined;
  if (execution.outcome !== "not_done") return { state: "sent_confirmed" };
  // The last attempt decides between the two states: a result of "unknown" leaves open whether it
  // went out, any other counts as failed.
  return {
    state: card.apply?.attempts.at(-1)?.result === "unknown" ? "sent_unknown" : "failed_final",
    reason: execution.reason && defaultLogRedactor(execution.reason),
    allow: ["resend", "cancel"],
  };
}
