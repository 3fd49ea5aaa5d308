/*
 * Changes one brand's stored profile. A writer reads the current record, works out the new fields
 * and puts the whole record back through `change`; saving a form, and setting the platform,
 * address or markets, can then log an event. The postal address takes another path when the brand
 * has an organization: it is written there and copied into the profiles of all its brands.
 */
import { normalizeMarkets } from "@plenvaro/contracts/profiles";
import { storefrontPlatformOf } from "@plenvaro/contracts/team";
import { mergeFacts, type FactChanges } from "./facts.ts";
import { nextMarkets, overridesAPerson } from "./next-markets.ts";
import {
  firstProfile,
  logProfileEvent,
  organizationOf,
  refreshCompanyCopies,
  type ProfileContext,
} from "./profile-context.ts";
import type { Markets, MarketsSource, Profile, StoredProfile } from "./records.ts";
import { nextSells, type Sells } from "./sells.ts";
import { normalizeShopifyDomain } from "./storefront.ts";

/** What is left out stays as it is. */
export interface ProfileForm extends Sells, Markets, FactChanges, Pick<Profile, "market_languages"> {
  /**
   * Only `nextSells` reads it, to derive the vertical and the kind. The form's value isn't stored.
   */
  offering?: string;
}

/** Each answers false when it refuses, and has then written and logged nothing. The message is the caller's. */
export interface ProfileWriters {
  /** Makes the profile if there is none, and ends its being provisional. */
  saveForm(form: ProfileForm): boolean;
  /** Needs a profile. */
  setBrandFacts(facts: FactChanges): boolean;
  /** Makes the profile if there is none. `source` says who chose: "human", or "inferred" from the connections. */
  setStorefrontPlatform(platform: string, source: string): boolean;
  /** Needs a profile. */
  setShopifyDomain(domain: string): boolean;
  /** The company's, so it holds for all its brands. Without an address it clears. */
  setPostalAddress(address?: string): boolean;
  /** Needs a profile. */
  setMarkets(markets: readonly string[], source: MarketsSource): boolean;
}

export function profileWriters(context: ProfileContext): ProfileWriters {
  const { server, store, workspace_id } = context;
  const stored = () => store.get(workspace_id);

  // Without a profile it writes nothing and answers false. A field passed as undefined replaces
  // the old value and so removes it, while a field left out is kept.
  function change(profile: StoredProfile | undefined, fields: Partial<StoredProfile>): boolean {
    if (profile) store.put(workspace_id, { ...profile, ...fields });
    return profile !== undefined;
  }

  function logMarkets(markets: string[], { from, note }: MarketsSource): void {
    const payload = { markets, from, ...(note && { note }) };
    logProfileEvent(context, "workspace.markets_set", payload, { kind: "agent", id: `markets_${from}` });
  }

  return {
    saveForm(form) {
      const profile = stored() ?? firstProfile(context);
      if (!profile) return false;
      // Taken out by name because `nextSells` omits a kind that no longer applies. Written as
      // undefined below, it overwrites the stored kind; spreading the answer would leave the old
      // one in place.
      const { vertical, digital_kind } = nextSells(profile, form);
      const { markets = [], markets_source } = nextMarkets(profile, form, server.clock.now());
      change(profile, {
        ...mergeFacts(profile, form),
        vertical,
        digital_kind,
        markets: markets.length > 0 ? markets : undefined,
        markets_source,
        market_languages: languagesIn(markets, form.market_languages ?? profile.market_languages),
        provisional: undefined,
      });
      // Compares the objects themselves. `nextMarkets` hands back the stored source when it keeps
      // the old markets, so a form that repeats the list logs nothing.
      if (markets_source && markets_source !== profile.markets_source) logMarkets(markets, markets_source);
      return true;
    },

    setBrandFacts(facts) {
      const profile = stored();
      // Without a profile the merge runs on an empty one, and `change` then refuses the result.
      return change(profile, mergeFacts(profile ?? {}, facts));
    },

    setStorefrontPlatform(platform, source) {
      const storefront_platform = storefrontPlatformOf(platform)?.id;
      // An unknown platform is refused before `change` can create a profile.
      if (!storefront_platform || !change(stored() ?? firstProfile(context), { storefront_platform })) return false;
      logProfileEvent(context, "workspace.storefront_platform_set", { storefront_platform, source });
      return true;
    },

    setShopifyDomain(domain) {
      const shopify_domain = normalizeShopifyDomain(domain);
      if (shopify_domain === undefined) return false;
      const profile = stored();
      // The same domain again counts as success without a write.
      return profile?.shopify_domain === shopify_domain || change(profile, { shopify_domain });
    },

    setPostalAddress(address) {
      // Runs of white space, line breaks included, become one space. A blank address ends as
      // undefined, which clears.
      const postal_address = address?.replace(/\s+/g, " ").trim() || undefined;
      const organization = organizationOf(context);
      if (organization) {
        // Stores "" for a cleared address, not undefined. `refreshCompanyCopies` takes undefined
        // as a company that never had one and would leave the old address in the profiles.
        server.identity.updateOrganization(organization.id, { postal_address: postal_address ?? "" });
        refreshCompanyCopies(context, organization.id);
      } else if (!change(stored(), { postal_address })) return false;
      logProfileEvent(context, "workspace.postal_address_set", { has_address: postal_address !== undefined });
      return true;
    },

    setMarkets(codes, markets_source) {
      const profile = stored();
      // Markets that a person chose give way only to another choice by a person.
      if (!profile || overridesAPerson(profile.markets_source, markets_source)) return false;
      const markets = normalizeMarkets(codes);
      // An empty list is stored as no markets, but its source is still recorded.
      change(profile, { markets: markets.length > 0 ? markets : undefined, markets_source });
      logMarkets(markets, markets_source);
      return true;
    },
  };
}

/** Without the languages of markets that the brand doesn't sell in. */
function languagesIn(markets: readonly string[], languages: Record<string, string> = {}): Profile["market_languages"] {
  // Keys are normalized before they are compared. {US: "en", DE: "de"} with the markets ["US"]
  // leaves {US: "en"}, so dropping a market drops its language too.
  const entries = Object.entries(languages).flatMap(([written, language]) =>
    normalizeMarkets([written])
      .filter((code) => markets.includes(code))
      .map((code) => [code, language] as const),
  );
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}
