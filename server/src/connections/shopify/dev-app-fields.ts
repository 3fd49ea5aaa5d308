/*
 * Describes the inputs for connecting a shop through its own app. Their names are the keys that
 * `ShopifyBroker.connect` reads, where a missing one counts as empty.
 */
import type { ServiceField } from "@plenvaro/api/routes/connections/connections";

/**
 * Also quoted in the error for a domain that `normalizeShopDomain` can't read.
 */
export const EXAMPLE_SHOP = "your-store.myshopify.com";

/** What a person copies from the shop's own app in Shopify's Dev Dashboard. */
export const SHOPIFY_DEV_APP_FIELDS: readonly ServiceField[] = [
  {
    name: "shop_domain",
    label: "店铺域名",
    secret: false,
    required: true,
    kind: "text",
    placeholder: EXAMPLE_SHOP,
    hint: "后台地址栏那一整串也行（admin.shopify.com/store/your-store/… 我们自己认得出来）",
  },
  {
    name: "client_id",
    label: "客户端 ID",
    secret: false,
    required: true,
    kind: "text",
    hint: "Dev Dashboard 里那个应用的 Settings 页上，Client ID 那一行",
  },
  {
    name: "client_secret",
    label: "客户端密钥",
    secret: true,
    required: true,
    kind: "password",
    hint: "同一页上的 Client secret。只存在这台电脑的加密库里，不上传、不进日志",
  },
];
