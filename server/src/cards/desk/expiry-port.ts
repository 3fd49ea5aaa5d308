/*
 * Shows and sets how long one brand's cards stay open. A new setting is written first and then
 * carried over to the open cards that `retimePlan` picks.
 */
import { ApiError, type CardExpiryPort, type CardExpiryView } from "@plenvaro/api";
import { OPEN_APPROVAL_STATES } from "@plenvaro/contracts";
import type { CardExpirySettings } from "@plenvaro/contracts/cards";
import type { JsonFile } from "@plenvaro/core";
import { DEFAULT_POLICY } from "@plenvaro/txn";
import type { Brand } from "../../assembly/brand.ts";
import { applyCardExpiryPatch, retimePlan } from "../expiry/expiry-settings.ts";
import type { CardRights } from "./card-rights.ts";

export function createExpiryPort(brand: Brand, file: JsonFile<CardExpirySettings>, rights: CardRights): CardExpiryPort {
  // The built-in days are spread last, so nothing in the file can replace `built_in`.
  const expiry = (): CardExpiryView => ({
    ...file.read(),
    built_in: { ...DEFAULT_POLICY.expiry_days, default: DEFAULT_POLICY.default_expiry_days },
  });
  return {
    expiry,
    async setExpiry(caller, patch) {
      rights.assertMaySetExpiry(caller);
      // Kept because the plan compares the old settings with the new ones, and the file holds only
      // the new ones after the write.
      const before = file.read();
      const patched = applyCardExpiryPatch(before, patch);
      // A refused patch ends here, with the file and the cards as they were.
      if (!patched.ok) throw new ApiError("invalid_input", patched.message);
      file.write(patched.next);
      const plan = retimePlan(brand.cards.list({ state: OPEN_APPROVAL_STATES }), before, patched.next);
      // All are stored before the first wait: a patch that came in between would take the rest for timed by hand.
      await Promise.all(plan.map(({ id, expires_at }) => brand.cards.retime(id, expires_at)));
      return { ...expiry(), retimed: plan.length };
    },
  };
}
