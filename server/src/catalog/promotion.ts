import type { ApprovalItem } from "@plenvaro/contracts";
import type { ApprovalBusImpl } from "@plenvaro/txn";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { CatalogModule } from "./catalog-module.ts";

/** The entry that a card proposes to make the company's. Nothing for any other card. */
export function promotedEntryOf({ payload }: ApprovalItem): string | undefined {
  if (!isRecord(payload) || payload.form !== "catalog_promotion") return undefined;
  return typeof payload.entry_id === "string" ? payload.entry_id : undefined;
}

/** The same bus, on which a promotion is in the catalogue by the time that its decision is answered. */
export function applyingPromotions(
  bus: ApprovalBusImpl,
  catalogOf: (workspace_id: string) => Promise<CatalogModule>,
): ApprovalBusImpl {
  return {
    ...bus,
    async decide(id, by, input) {
      const card = await bus.decide(id, by, input);
      if (promotedEntryOf(card) === undefined) return card;
      (await catalogOf(card.workspace_id)).applyPromotion(id);
      return bus.get(id) ?? card;
    },
  };
}
