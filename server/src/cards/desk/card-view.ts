import type { CardCaller, CardView } from "@plenvaro/api";
import { defaultLogRedactor, type ApplyRecord, type ApprovalItem } from "@plenvaro/contracts";
import { executionOutcomeOf } from "@plenvaro/contracts/cards";
import type { ExecutionMode } from "../../assembly/server.ts";
import type { ChangeKinds } from "../change-executor.ts";
import { shapeWiringOf } from "../execution/wiring.ts";

/** A card as one caller gets it: with no decision token but their own, and with none for an agent's run. */
export function viewCard(card: ApprovalItem, viewer: CardCaller, mode: ExecutionMode, kinds: ChangeKinds): CardView {
  const deliveries = card.deliveries.map(({ decision_token, ...delivery }) => ({
    ...delivery,
    ...(delivery.to === viewer.person_id && delivery.status === "sent" && !viewer.is_runtime && { decision_token }),
  }));
  const apply = card.apply && withMaskedErrors(card.apply);
  return {
    ...card,
    apply,
    deliveries,
    decision_token: deliveries.findLast(({ decision_token }) => decision_token !== undefined)?.decision_token,
    wiring: shapeWiringOf(card, mode, kinds),
    execution: executionOutcomeOf({ state: card.state, apply }),
  };
}

/** What a target answers can quote the key that it was asked with. */
function withMaskedErrors(apply: ApplyRecord): ApplyRecord {
  const attempts = apply.attempts.map(({ error, ...attempt }) => ({
    ...attempt,
    error: error && defaultLogRedactor(error),
  }));
  return { ...apply, attempts };
}
