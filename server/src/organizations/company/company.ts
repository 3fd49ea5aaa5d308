import type { CompanyFactsPort, CompanyModePort, GrossMarginsPort, PeerOffersPort } from "@plenvaro/api";
import type { EventEnvelope } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../feature.ts";
import { decidedCardOf } from "../org-cards.ts";
import { createCompanyMembers, type CompanyMembers } from "./company-members.ts";
import { saveCompanyFact } from "./facts/company-facts.ts";
import { createGrossMargins, type FactCards } from "./facts/gross-margins.ts";
import { createCompanyMode } from "./mode/company-mode.ts";
import { createOfferDecisions } from "./offers/offer-decisions.ts";
import { createPeerOffers } from "./offers/peer-offers.ts";

/** What `brand.use(company)` gives. Each operation checks its actor's right, apart from those of `margins`. */
export interface Company extends CompanyFactsPort {
  mode: CompanyModePort;
  members: CompanyMembers;
  offers: PeerOffersPort;
  margins: GrossMarginsPort;
  onDecided(event: EventEnvelope): Promise<void>;
}

/** For a later feature to fill in its `start`. */
export interface CompanySlots {
  /** A brand's knowledge store. Without it there are no gross margins, and no routes for them. */
  factCards?(brand: Brand): Promise<FactCards>;
}

export async function createCompany(brand: Brand, slots: CompanySlots): Promise<Company> {
  const org = await brand.use(organizations);
  const members = createCompanyMembers(brand.server);
  const mode = createCompanyMode(brand.server, members);
  const onOfferDecided = createOfferDecisions(brand, org);
  return {
    mode,
    members,
    offers: createPeerOffers(brand, org),
    margins: createGrossMargins(brand, async () => slots.factCards?.(brand)),
    saveCompanyFact: (actor, field, value) => saveCompanyFact(brand, actor, field, value),

    async onDecided(event) {
      const card = decidedCardOf(brand, event);
      if (!card) return;
      await mode.onNoticeDecided(card);
      await onOfferDecided(card, event.id);
    },
  };
}
