import type { ApprovalItem, RiskClass } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import type { Brand } from "../../assembly/brand.ts";

const MOST_REMEMBERED = 10_000;

/** Nothing for a card without a change. */
export type RiskOf = (item: ApprovalItem) => RiskClass | undefined;

/** A change keeps the risk class that it was staged with, so a queue need not open it again at every request. */
export function rememberingRisks(brand: Brand): RiskOf {
  const risks = new Map<string, RiskClass | undefined>();
  return ({ kind, payload }) => {
    const { change_id } = membersOf(payload);
    if (kind !== "staged_change" || typeof change_id !== "string") return undefined;
    if (risks.size >= MOST_REMEMBERED) risks.clear();
    return risks.getOrInsertComputed(change_id, (id) => brand.cards.getChange(id)?.risk_class);
  };
}
