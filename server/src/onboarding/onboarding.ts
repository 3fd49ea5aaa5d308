/*
 * Assembles what a brand offers for onboarding from separate parts: the wizard, the profile form,
 * the English forms and the market corrections read from a shop. The parts are given the same
 * brand profile, so they work on one set of facts. Only the notices have a file of their own,
 * whose name the caller supplies.
 */
import type { Brand } from "../assembly/brand.ts";
import { organizations } from "../organizations/feature.ts";
import { englishForms, type EnglishFormOperations } from "./english-forms.ts";
import { profileForm, type ProfileFormOperations } from "./profile-form.ts";
import { profile } from "./profile/feature.ts";
import { createStoreMarketsNotices, NOTICE_FORM, type StoreMarketsNotices } from "./store-markets/notices.ts";
import { correctMarketsFromStore, type StoreCorrection } from "./store-markets/reconcile.ts";
import type { OpenStoreReader } from "./store-markets/store-read.ts";
import type { ConnectionsSlot } from "./wizard/providers.ts";
import { createWizard, type Wizard } from "./wizard/wizard.ts";

/** What `brand.use(onboarding)` gives. It asks for no right over the brand: the routes do. */
export interface Onboarding extends Wizard, ProfileFormOperations, EnglishFormOperations {
  /** For the job that reads the shop. It pushes the notice of a correction itself. */
  correctMarketsFromStore(open: OpenStoreReader): Promise<StoreCorrection>;
  readonly marketsNotices: StoreMarketsNotices;
}

export async function createOnboarding(brand: Brand, slot: ConnectionsSlot, noticeFile: string): Promise<Onboarding> {
  const brandProfile = await brand.use(profile);
  const org = await brand.use(organizations);
  // The parts are spread into one object, so they have to be plain objects: methods on a class
  // prototype wouldn't be copied. Where two parts share a name, the later one wins.
  return {
    ...createWizard({ brand, org, profile: brandProfile, store: brand.server.shared(profile).store, slot }),
    ...profileForm(brand, brandProfile),
    ...englishForms(brand, brandProfile),
    // Inside the arrow the name means the imported function and not this member, so it doesn't
    // call itself. The caller brings only the way to open the store.
    correctMarketsFromStore: (open) => correctMarketsFromStore(open, brandProfile, brand.clock),
    marketsNotices: createStoreMarketsNotices(brand.openJsonFile(noticeFile, NOTICE_FORM), brand.clock),
  };
}
