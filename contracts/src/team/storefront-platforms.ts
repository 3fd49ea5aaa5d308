export interface StorefrontPlatform {
  id: string;
  label: string;
  /** A brand can choose it. */
  supported: boolean;
  /** The connection service of its shop back office. */
  connector_service?: string;
}

export const DEFAULT_STOREFRONT_PLATFORM = "shopify";

export const STOREFRONT_PLATFORMS: readonly StorefrontPlatform[] = [
  { id: "shopify", label: "Shopify", supported: true, connector_service: "shopify" },
  { id: "woocommerce", label: "WooCommerce", supported: false, connector_service: "woocommerce" },
  { id: "other", label: "其他平台 / 自建站", supported: false },
  { id: "none", label: "还没开始搭建", supported: true },
];

/** Why there is no shop back office to connect, when there is none. */
export function storefrontUnsupportedNote(id = DEFAULT_STOREFRONT_PLATFORM): string | undefined {
  const platform = STOREFRONT_PLATFORMS.find((entry) => entry.id === id);
  if (!platform) return undefined;
  const { label, supported, connector_service } = platform;
  if (supported)
    return connector_service ? undefined : "还没搭网站：你们选的是「还没开始搭建」，所以没有店铺后台可以连。";
  return connector_service
    ? `这个平台还没接：你们的网站是用 ${label} 搭的，它的店铺后台我们还没做。`
    : `这个平台还没接：你们选的是「${label}」，没有店铺后台可以连。`;
}

export function storefrontPlatformOf(written: string | undefined): StorefrontPlatform | undefined {
  const id = written?.trim().toLowerCase();
  return STOREFRONT_PLATFORMS.find((platform) => platform.id === id);
}
