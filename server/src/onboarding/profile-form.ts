/*
 * Serves the form on which a person edits a brand's name, its profile and the few company fields
 * beside it. A save checks the whole input first, so a value refused there leaves nothing written.
 * The company's name and domain go next, then the profile, then name, platform, shop domain and
 * address through their own writers. One event closes the save, and the answer is read afresh from
 * what is now stored.
 */
import { ApiError, type ProfileInput } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { normalizeMarkets } from "@plenvaro/contracts/profiles";
import { storefrontPlatformOf } from "@plenvaro/contracts/team";
import type { LocalizedText } from "@plenvaro/roles";
import type { Brand } from "../assembly/brand.ts";
import { organizations } from "../organizations/feature.ts";
import { isWebAddress } from "./profile/facts.ts";
import type { BrandProfile } from "./profile/brand-profile.ts";
import type { CompanyRecord, Profile } from "./profile/records.ts";
import { brandSellsLabel, DIGITAL_KINDS, VERTICALS } from "./profile/sells.ts";
import { normalizeShopifyDomain, storefrontPlatformChoices, type PlatformChoice } from "./profile/storefront.ts";

type Choice = { key: string; label: LocalizedText };

export interface ProfileFormView {
  brand_name: string;
  company: CompanyRecord;
  profile: Profile;
  /**
   * Read on its own, since `Profile` has no member for it.
   */
  shopify_domain?: string;
  sells?: LocalizedText;
  choices: { verticals: Choice[]; digital_kinds: Choice[]; storefront_platforms: PlatformChoice[] };
}

export interface ProfileFormOperations {
  profileForm(): ProfileFormView;
  /** What is left out stays as it is. One refused field saves none. */
  saveProfile(actor: Actor, input: ProfileInput): ProfileFormView;
}

export function profileForm(brand: Brand, profile: BrandProfile): ProfileFormOperations {
  const { identity } = brand.server;

  function view(): ProfileFormView {
    const current = profile.brandProfile();
    return {
      brand_name: identity.requireWorkspace(brand.id).brand.name,
      company: profile.companyProfile() ?? {},
      profile: current,
      shopify_domain: profile.shopifyDomain(),
      sells: brandSellsLabel(current),
      choices: {
        verticals: choicesOf(VERTICALS),
        digital_kinds: choicesOf(DIGITAL_KINDS),
        storefront_platforms: storefrontPlatformChoices(),
      },
    };
  }

  /** Only a change needs an administrator of the company: a brand's owner may send the form back as it was. */
  function saveCompany(actor: Actor, { legal_name, domain }: ProfileInput): void {
    const company = profile.companyProfile();
    const isRenamed = legal_name !== undefined && legal_name !== company?.legal_name;
    // A missing domain compares as "", so a form that sends back an empty domain field for a
    // company without one is no change and needs no company at all.
    if (!isRenamed && (domain === undefined || domain === (company?.domain ?? ""))) return;
    const { org_id } = identity.requireWorkspace(brand.id);
    if (org_id === undefined) throw new ApiError("conflict", "这个品牌还没挂在哪家公司下，改不了公司全称和域名");
    brand.server.shared(organizations).update(actor, org_id, { legal_name, domain });
  }

  return {
    profileForm: view,

    saveProfile(actor, input) {
      const problem = problemWith(input);
      if (problem) throw new ApiError("invalid_input", problem);
      // Has to come before `saveForm`, which builds a missing profile from the company's legal
      // name. An error thrown here also stops the save before the profile is touched.
      saveCompany(actor, input);
      const { brand_name, storefront_platform, shopify_domain, postal_address } = input;
      // False means that there is neither a profile nor a legal name to start one from.
      if (!profile.saveForm(input)) throw new ApiError("conflict", "先填好公司全称，才能建品牌档案");
      if (brand_name) identity.setBrand(brand.id, { ...identity.requireWorkspace(brand.id).brand, name: brand_name });
      if (storefront_platform) profile.setStorefrontPlatform(storefront_platform, "human");
      if (shopify_domain) profile.setShopifyDomain(shopify_domain);
      // Compared with undefined because an empty address is a real instruction and clears the
      // stored one. An empty name, platform or shop domain above is skipped instead.
      if (postal_address !== undefined) profile.setPostalAddress(postal_address);
      brand.events.append({
        type: "workspace.profile_saved",
        actor: { kind: "person", id: actor.person_id },
        payload: { fields: Object.keys(input) },
      });
      return view();
    },
  };
}

/** The writers would pass over these in silence, and a person has to be told. */
function problemWith(input: ProfileInput): string | undefined {
  const { vertical, digital_kind, storefront_platform, shopify_domain, website, domain, markets = [] } = input;
  // Either of the two ends up in mail to customers.
  if (website && !isWebAddress(website)) return "官网地址看着不对";
  if (domain && !isWebAddress(domain)) return "公司域名看着不对";
  // The exact key is required here, while `nextSells` would also take " Goods ".
  if (vertical && !VERTICALS.has(vertical)) return `没有这种生意：${vertical}`;
  if (digital_kind && !DIGITAL_KINDS.has(digital_kind)) return `没有这种虚拟产品：${digital_kind}`;
  if (storefront_platform && !storefrontPlatformOf(storefront_platform))
    return `没有这个建站平台：${storefront_platform}`;
  if (shopify_domain && !normalizeShopifyDomain(shopify_domain)) return "店铺域名要写成 xxx.myshopify.com";
  // Each code is normalized alone, so that the message can name the very ones that come to
  // nothing.
  const unknown = markets.filter((code) => normalizeMarkets([code]).length === 0);
  return unknown.length > 0 ? `市场要写两个字母的国家代码，认不出：${unknown.join("、")}` : undefined;
}

/**
 * Keeps the order in which the table lists its entries.
 */
function choicesOf(table: ReadonlyMap<string, LocalizedText>): Choice[] {
  return [...table].map(([key, label]) => ({ key, label }));
}
