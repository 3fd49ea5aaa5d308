import type { ApprovalItem, ExecutionResult } from "@plenvaro/contracts";
import type { ExecutionOptions } from "@plenvaro/txn";

/** The order in which features are offered an approved draft. The first that takes it sends it. */
export const DELIVERY_STEPS = [
  "kolSandbox",
  "followUp",
  "redditWrites",
  "socialDm",
  "socialReply",
  "ruleDraft",
  "chat",
  "channels",
] as const;

export type DeliveryStep = (typeof DELIVERY_STEPS)[number];

/** Gets the card with the payload that was approved: the person's edits are in it. */
export interface Deliverer<Module> {
  /** Asked before the feature is installed, so that a card loads only the code that may send it. */
  takes(card: ApprovalItem): boolean;
  /** A refusal is returned as failed, a throw counts as unknown, and nothing passes the card on to the next step. */
  deliver(module: Module, card: ApprovalItem, options: ExecutionOptions): Promise<ExecutionResult | undefined>;
}
