import type { ApprovalItem } from "@plenvaro/contracts";
import { finalPayload, type HeldBack, type TxnOptions } from "@plenvaro/txn";
import { DELIVERY_STEPS } from "../deliverer.ts";
import { checkDraftPayload } from "./draft-integrity.ts";
import type { ExecutionBackend } from "./execution-fallback.ts";
import { notBegun, withModule, type ExecutionHost } from "./feature-work.ts";

const HELD: HeldBack = { status: "held" };

/** The one place that decides which feature sends an approved draft. */
export function createDeliveryChain(
  server: ExecutionHost,
  fallback: ExecutionBackend,
  isHeld: (item: ApprovalItem) => boolean,
): TxnOptions["deliver"] {
  const chain = DELIVERY_STEPS.flatMap((step) =>
    server.features.flatMap((feature) => {
      const deliverer = feature.deliverers?.[step];
      return deliverer ? [{ feature, deliverer }] : [];
    }),
  );
  return async (item, options) => {
    // No deliverer gets the chance to send the text from before a person's edit.
    const card = { ...item, payload: finalPayload(item) };
    const integrity = checkDraftPayload(card.payload);
    if (!integrity.ok) return { status: "failed", error: { message: integrity.message, retryable: false } };
    for (const { feature, deliverer } of chain) {
      try {
        if (!deliverer.takes(card)) continue;
      } catch (error) {
        return notBegun(server, feature, error);
      }
      const result = await withModule(server, card.workspace_id, feature, async (module) => {
        // Installing and earlier steps take time. Meanwhile the attempt may have been given up, or the halt begun.
        options.signal.throwIfAborted();
        return isHeld(item) ? HELD : deliverer.deliver(module, card, options);
      });
      if (result) return result;
    }
    return fallback.deliver(card, options);
  };
}
