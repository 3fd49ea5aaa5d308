import type { AnsweredPolicy, OrderFinder, SupportBoundary } from "@plenvaro/support-core/packs";
import type { Brand } from "../assembly/brand.ts";

/** What `server.shared(support)` gives. Features that come later fill it in their `start`. */
export interface SupportSlots {
  /** What the merchant has decided, and the card that asks for what is still open. */
  boundaries?(brand: Brand): Promise<BoundaryDesk>;
  /** The brand's connected shops. Without it a question about an order goes to a person. */
  orderFinder?(brand: Brand): OrderFinder;
}

export interface BoundaryDesk {
  answered(): readonly AnsweredPolicy[];
  /** One open question for each boundary, however often it is asked. */
  ask(boundary: SupportBoundary, trigger: { conversation_id?: string; run_id?: string; intent?: string }): unknown;
}
