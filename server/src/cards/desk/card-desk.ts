import type { ApprovalsPort, CardExpiryPort, ChangesPort } from "@plenvaro/api";
import type { Brand } from "../../assembly/brand.ts";
import type { Cards } from "../start-cards.ts";
import { createApprovalsPort } from "./approvals-port.ts";
import { createCardRights, type CardRights } from "./card-rights.ts";
import { createChangesPort } from "./changes-port.ts";
import { createExpiryPort } from "./expiry-port.ts";

/** All that people do with one brand's cards, each within their rights. */
export interface CardDesk {
  approvals: ApprovalsPort;
  changes: ChangesPort;
  lifetimes: CardExpiryPort;
  /** For features that do more with a person's cards. */
  rights: CardRights;
}

export function createCardDesk(brand: Brand, started: Cards): CardDesk {
  const rights = createCardRights(brand, started);
  return {
    rights,
    approvals: createApprovalsPort(brand, started, rights),
    changes: createChangesPort(brand, started.txn, rights),
    lifetimes: createExpiryPort(brand, started.expirySettingsOf(brand.id), rights),
  };
}
