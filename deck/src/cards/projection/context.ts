import type { ApprovalItem, RiskClass } from "@plenvaro/contracts";
import type { CardWiring, LabelOf } from "../deck-card.ts";

/** For whom and when a card is shown, and what only the server knows of it. */
export interface ProjectionContext {
  now: string;
  position_id: string;
  label: LabelOf;
  /** The person whose decision token the card carries. Leave it out for an agent's run: it must get none. */
  viewer?: string;
  /** That of the card's change. Nothing for a card without one. */
  riskOf?: (item: ApprovalItem) => RiskClass | undefined;
  /** Nothing for a card that is really carried out once approved. */
  wiring?: (item: ApprovalItem) => CardWiring | undefined;
}
