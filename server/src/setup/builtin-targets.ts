/*
 * Defines three settings: the Shopify store, the company's postal address and its profile facts.
 * Each tells whether it is satisfied, which fields to ask for and how an answer is stored. The
 * targets hold no values themselves: they read and write through BuiltinOptions, and read anew on
 * each call. apply checks its input again, whatever the card showed, and reports what it can't
 * accept as a SetupCardError with a sentence for the person.
 */
import type { FactChanges } from "../onboarding/profile/facts.ts";
import { OWNER_ONLY, SetupCardError, type SetupField, type SetupTarget } from "./setup-target.ts";

/** The site's theme work, of a brand that sells through Shopify. */
export interface SiteTheme {
  readiness(): Promise<ThemeReadiness>;
  /** Rejects with a sentence for the person. */
  setStore(store: string, origin: { source: "list" | "manual" }): Promise<unknown>;
}

/**
 * site_store is only a suggestion, and store alone makes the setting satisfied. The stores of a
 * lookup count only when its status is "ok".
 */
export interface ThemeReadiness {
  store_lookup?: { status: string; stores?: readonly { store: string; name?: string }[] };
  /** Read from the brand's website. */
  site_store?: string;
  /** What was chosen. */
  store?: string;
}

export interface BuiltinOptions {
  /** Nothing for a brand without such a shop. */
  theme: () => Promise<SiteTheme | undefined>;
  postalAddress: () => string | undefined;
  /** False while there is no company profile. */
  setPostalAddress: (address: string) => boolean;
  brandFacts: () => { one_liner?: string; support_email?: string; currency?: string };
  /**
   * False ends in the same sentence about a missing profile as it does for the address.
   */
  setBrandFacts: (facts: FactChanges) => boolean;
}

export const COMPANY_ADDRESS_TARGET = "company_address";

const SITE_ROLES = ["site.shopify-build", "site.shopify-theme"];
const CURRENCIES =
  "CNY USD EUR GBP JPY HKD TWD KRW SGD AUD CAD NZD CHF SEK NOK DKK PLN AED SAR INR BRL MXN THB VND IDR MYR PHP";
const STORE_FORM = /^[a-z\d][a-z\d-]*\.myshopify\.com$/;
const STORE_EXAMPLE = "xxx.myshopify.com";
const EMAIL = /^[^\s@]+@[^\s@.]+(?:\.[^\s@.]+)+$/;
const NO_PROFILE = "公司档案还没建好，先走完开工向导。";
const FROM_PROFILE = "品牌档案里官网就是这家";

/** The settings that every brand has from the start. */
export function builtinSetupTargets(options: BuiltinOptions): SetupTarget[] {
  return [siteStore(options), companyAddress(options), companyProfile(options)];
}

function siteStore({ theme }: BuiltinOptions): SetupTarget {
  // A theme that is absent, can't be loaded or fails in its readiness gives {}, so the callers
  // read the parts without handling errors.
  const readiness = async (): Promise<ThemeReadiness> =>
    // A lookup that fails found no stores.
    (await theme()
      .then(
        (work) => work?.readiness(),
        () => undefined,
      )
      .catch(() => undefined)) ?? {};
  const storesIn = ({ store_lookup }: ThemeReadiness) =>
    store_lookup?.status === "ok" ? (store_lookup.stores ?? []) : [];
  return {
    id: "site_store",
    name: "网店地址",
    why: "改网站之前，要先定是哪家店。",
    roles: SITE_ROLES,
    async satisfied() {
      // A brand without such a shop counts as satisfied, so it is never asked for a store.
      return (await theme()) === undefined || (await readiness()).store !== undefined;
    },
    async fields() {
      const ready = await readiness();
      const { site_store } = ready;
      const stores = storesIn(ready);
      // When the website gave no store this is false, and spreading false adds no keys.
      const own = site_store !== undefined && { suggested: site_store, suggested_why: FROM_PROFILE };
      const [first] = stores;
      // With no stores to choose from, the person types the address, and the one from the website
      // is filled in if there is one.
      if (!first) {
        return [{ key: "store", label: "店铺地址", kind: "text", required: true, placeholder: STORE_EXAMPLE, ...own }];
      }
      // A store without a name shows its address alone, because filter(Boolean) drops the missing
      // part along with its separator.
      const options = stores.map(({ store, name }) => ({
        value: store,
        label: [name, store].filter(Boolean).join(" · "),
      }));
      // The suggestion of a select has to be one of its options. A website store that isn't listed
      // therefore gives way to the first listed one, and its reason is dropped with it.
      const isListed = stores.some(({ store }) => store === site_store);
      return [
        {
          key: "store",
          label: "哪家店",
          kind: "select",
          required: true,
          options,
          ...(isListed ? own : { suggested: first.store }),
        },
      ];
    },
    // Only leaves notes on what was found. The result is empty because fields() already carries
    // the suggestion.
    async research({ note }) {
      const ready = await readiness();
      const stores = storesIn(ready);
      if (stores.length > 0)
        note(`Shopify 登录后看得到 ${stores.length} 家店`, { kind: "connected", label: "Shopify 登录" });
      if (ready.site_store) note(`官网里读到的店：${ready.site_store}`, { kind: "profile", label: "官网" });
      if (stores.length === 0 && !ready.site_store) {
        note("登录后没看到店、官网里也没读到店铺地址", { kind: "connected", label: "Shopify 登录" });
      }
      return {};
    },
    async apply({ store: given = "" }) {
      const store = given.trim().toLowerCase();
      const work = await theme();
      if (!work) throw new SetupCardError("unknown_target", "这个品牌不是 Shopify 店，用不上。");
      if (!STORE_FORM.test(store)) throw new SetupCardError("invalid_input", `店铺地址要是 ${STORE_EXAMPLE} 这种。`);
      // The list is read again when the answer is stored, so the source follows from what the
      // login shows now. A lookup that fails makes the same store "manual".
      const isListed = storesIn(await readiness()).some((one) => one.store === store);
      try {
        await work.setStore(store, { source: isListed ? "list" : "manual" });
      } catch (error) {
        // The sentence from setStore reaches the person as it is; the fixed text stands in for an
        // empty message or for something thrown that isn't an Error.
        throw new SetupCardError("invalid_input", (error instanceof Error && error.message) || "没存成");
      }
    },
  };
}

function companyAddress({ postalAddress, setPostalAddress }: BuiltinOptions): SetupTarget {
  return {
    id: COMPANY_ADDRESS_TARGET,
    name: "公司实体地址",
    why: "英文营销信的页脚要写公司的实体地址。",
    access: OWNER_ONLY,
    satisfied: () => postalAddress() !== undefined,
    fields(): SetupField[] {
      const suggested = postalAddress();
      const placeholder = "收得到信的地址，英文信页脚照用";
      return [
        {
          key: "postal_address",
          label: "公司实体地址",
          kind: "text",
          required: true,
          placeholder,
          ...(suggested && { suggested }),
        },
      ];
    },
    apply({ postal_address = "" }) {
      const address = postal_address.trim();
      // Counted after trimming, so spaces don't help a short address over the limit: five
      // characters fail, six pass.
      if (address.length < 6) throw new SetupCardError("invalid_input", "地址太短了，写全一点。");
      if (!setPostalAddress(address)) throw new SetupCardError("invalid_input", NO_PROFILE);
    },
  };
}

function companyProfile({ brandFacts, setBrandFacts }: BuiltinOptions): SetupTarget {
  return {
    id: "company_profile",
    name: "公司档案",
    why: "写稿和回信都要知道品牌卖什么。",
    access: OWNER_ONLY,
    // Only the one-liner counts, and an empty one is missing; the e-mail and the currency are
    // optional.
    satisfied: () => Boolean(brandFacts().one_liner),
    fields(): SetupField[] {
      const facts = brandFacts();
      // A fact that is missing or empty spreads to nothing, so its field has no suggested key at
      // all.
      const now = (key: keyof typeof facts) => facts[key] && { suggested: facts[key] };
      const options = CURRENCIES.split(" ").map((code) => ({ value: code, label: code }));
      return [
        {
          key: "one_liner",
          label: "一句话介绍",
          kind: "text",
          placeholder: "卖什么、给谁用",
          required: true,
          ...now("one_liner"),
        },
        {
          key: "support_email",
          label: "客服邮箱",
          kind: "text",
          placeholder: "support@…",
          required: false,
          ...now("support_email"),
        },
        { key: "currency", label: "币种", kind: "select", options, required: false, ...now("currency") },
      ];
    },
    apply({ one_liner: given = "", support_email: address = "", currency }) {
      const [one_liner, support_email] = [given.trim(), address.trim()];
      if (one_liner.length < 4) throw new SetupCardError("invalid_input", "一句话介绍太短了，写全一点。");
      // The e-mail may be blank, so its form is tested only when something is left after trimming.
      if (support_email && !EMAIL.test(support_email)) throw new SetupCardError("invalid_input", "客服邮箱看着不对。");
      // Blank optional facts are left out instead of passed on as "", so an emptied e-mail field
      // sends no change for it.
      const facts = { one_liner, ...(support_email && { support_email }), ...(currency && { currency }) };
      if (!setBrandFacts(facts)) throw new SetupCardError("invalid_input", NO_PROFILE);
    },
  };
}
