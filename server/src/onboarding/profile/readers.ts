/*
 * Answers questions about one brand by combining its stored profile, its company's record, the
 * confirmed English forms and the connected services. `brandProfile` cleans the stored record, and
 * the prompt view and the market context are cut from its answer. The company facts go back to the
 * stored record instead. Nothing is cached, so a write shows in the next call.
 */
import { inferCountry } from "@plenvaro/contracts/profiles";
import type { LocalizedText } from "@plenvaro/roles";
import type { CompanyLocales } from "./company-locales.ts";
import { factsOf } from "./facts.ts";
import { companyRecordOf, type ProfileContext } from "./profile-context.ts";
import { present, type CompanyRecord, type Profile } from "./records.ts";
import { brandSellsLabel, takesDigitalKind } from "./sells.ts";

type Positioning = Pick<Profile, "category" | "subcategory" | "positioning" | "price_band">;

/** What a prompt says of the brand. */
export interface ProfileView
  extends Positioning, Pick<Profile, "one_liner" | "support_email" | "currency" | "audience" | "keywords"> {
  sells?: LocalizedText;
  competitors?: string[];
  /** The facts that a model suggested and nobody has confirmed. */
  unconfirmed?: string[];
}

/** What outward mail may say of the company. An English form is there only once a person has confirmed it. */
export interface CompanyFacts extends Pick<Profile, "postal_address" | "support_phone" | "support_email" | "website"> {
  legal_name?: string;
  legal_name_en?: string;
  postal_address_en?: string;
  /**
   * The one the brand gave, or else one inferred from the postal address.
   */
  country?: string;
}

export interface MarketContext extends Positioning, Pick<Profile, "vertical" | "markets" | "storefront_platform"> {
  workspace_id: string;
  /**
   * The storefront platform first, then the connected services, each once.
   */
  sales_channels?: string[];
  keywords?: string[];
}

/** Every answer is of this moment, and the caller's to change. */
export interface ProfileReaders {
  /** Empty for a brand without a profile, but for the company's postal address. */
  brandProfile(): Profile;
  companyProfile(): CompanyRecord | undefined;
  shopifyDomain(): string | undefined;
  profileView(): ProfileView;
  companyFacts(): CompanyFacts;
  marketContext(): MarketContext;
}

export function profileReaders(
  context: ProfileContext,
  locales: CompanyLocales,
  connectedServices: () => readonly string[],
): ProfileReaders {
  const { store, workspace_id } = context;

  // Copies chosen fields only, so `set_at`, `provisional`, `shopify_domain` and the legal name
  // stay out. A digital kind left over from an earlier vertical is hidden. The address is the
  // organization's if the brand is attached to one, and the stored one otherwise.
  function brandProfile(): Profile {
    const stored: Profile = store.get(workspace_id) ?? {};
    const { vertical, storefront_platform, markets, markets_source, market_languages } = stored;
    return present({
      vertical,
      digital_kind: takesDigitalKind(vertical) ? stored.digital_kind : undefined,
      storefront_platform,
      markets,
      markets_source,
      market_languages,
      postal_address: companyRecordOf(context)?.postal_address,
      ...factsOf(stored),
    });
  }

  return {
    brandProfile,
    companyProfile: () => companyRecordOf(context),
    shopifyDomain: () => store.get(workspace_id)?.shopify_domain,
    profileView: () => profileViewOf(brandProfile()),
    // Takes the stored record, not `brandProfile()`, because that one holds only the company's
    // address. The fallback to the profile's own copy would be lost.
    companyFacts: () => companyFactsOf(companyRecordOf(context) ?? {}, store.get(workspace_id) ?? {}, locales),
    marketContext: () => marketContextOf(workspace_id, brandProfile(), connectedServices()),
  };
}

function profileViewOf(profile: Profile): ProfileView {
  const { one_liner, support_email, currency, audience, keywords } = profile;
  return present({
    one_liner,
    sells: brandSellsLabel(profile),
    support_email,
    currency,
    ...positioningOf(profile),
    audience,
    keywords,
    competitors: profile.competitors?.map(({ name }) => name),
    unconfirmed: profile.ai_suggested,
  });
}

function companyFactsOf(company: CompanyRecord, profile: Profile, locales: CompanyLocales): CompanyFacts {
  // The first value that isn't blank, trimmed: (" ", " Ltd ") gives "Ltd".
  const filled = (...values: (string | undefined)[]) => values.map((value) => value?.trim()).find(Boolean);
  const legal_name = filled(company.legal_name);
  // The company's address goes before the profile's copy. Like the legal name, the trimmed text is
  // also the key to its English form, which is found by exact wording: an edited address has none
  // until someone confirms it again.
  const postal_address = filled(company.postal_address, profile.postal_address);
  return present({
    legal_name,
    postal_address,
    support_phone: filled(profile.support_phone),
    support_email: filled(profile.support_email),
    website: filled(profile.website, company.domain),
    legal_name_en: legal_name && locales.get("legal_name", legal_name).confirmed,
    postal_address_en: postal_address && locales.get("postal_address", postal_address).confirmed,
    country: filled(profile.company_country) ?? inferCountry(postal_address),
  });
}

function marketContextOf(workspace_id: string, profile: Profile, connected: readonly string[]): MarketContext {
  const { vertical, markets, storefront_platform, keywords } = profile;
  // A missing platform becomes an empty list, which `flat` drops. Platform "a" with services ["a",
  // "b"] gives ["a", "b"].
  const channels = [...new Set([storefront_platform ?? [], connected].flat())];
  return present({
    workspace_id,
    ...positioningOf(profile),
    vertical,
    markets,
    storefront_platform,
    sales_channels: channels.length > 0 ? channels : undefined,
    keywords: keywords && [...keywords.brand, ...keywords.category, ...keywords.scenario],
  });
}

/**
 * May hold undefined members, so both callers pass the result through `present`.
 */
function positioningOf({ category, subcategory, positioning, price_band }: Profile): Positioning {
  return { category, subcategory, positioning, price_band };
}
