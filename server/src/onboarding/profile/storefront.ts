/*
 * Prepares the storefront platforms as choices for the form, and brings a shop's domain to one
 * spelling.
 */
import { STOREFRONT_PLATFORMS } from "@plenvaro/contracts/team";

export interface PlatformChoice {
  key: string;
  label: string;
  supported: boolean;
  hint?: string;
}

const NOT_YET_SUPPORTED_HINT = "这个平台还没接：可以先选上，只是连不了店铺后台。";
const NO_SHOP_SITE_HINT = "还没有网店就选这个：不会让你连店铺后台，以后搭好了再改。";

export function storefrontPlatformChoices(): PlatformChoice[] {
  return STOREFRONT_PLATFORMS.map(({ id: key, label, supported, connector_service }) => {
    if (!supported) return { key, label, supported, hint: NOT_YET_SUPPORTED_HINT };
    // A supported platform without a connector service has no shop to connect, hence the hint.
    return { key, label, supported, ...(connector_service === undefined && { hint: NO_SHOP_SITE_HINT }) };
  });
}

/** Nothing for anything but a shop's own name under myshopify.com. */
export function normalizeShopifyDomain(written: string): string | undefined {
  const domain = written.trim().toLowerCase();
  return /^[a-z0-9][a-z0-9-]*\.myshopify\.com$/.test(domain) ? domain : undefined;
}
