import { HarnessError } from "@quorvane-ai/kiv-error";
import { EXAMPLE_SHOP } from "./dev-app-fields.ts";

export type ShopifyBrokerErrorCode = "invalid_shop" | "rejected" | "unreachable" | "not_found" | "key_missing";

/** A shop that couldn't be connected. The message is shown to people. */
export class ShopifyBrokerError extends HarnessError {
  declare readonly code: ShopifyBrokerErrorCode;

  constructor(code: ShopifyBrokerErrorCode, message: string, options?: ErrorOptions) {
    super(message, code, options);
  }
}

const ADMIN_ADDRESS = /^(?:https?:\/\/)?admin\.shopify\.com\/store\/([a-z0-9][a-z0-9-]*)(?:[/?#]|$)/;
const HANDLE = /^[a-z0-9][a-z0-9-]*$/;
const SHOP_SUFFIX = ".myshopify.com";

/** The shop's own domain, from whatever a person pastes: an address of its admin, the domain or the handle alone. */
export function normalizeShopDomain(raw: string): string {
  let text = raw.trim().toLowerCase();
  while (text.endsWith("/")) text = text.slice(0, -1);
  if (text === "") throw new ShopifyBrokerError("invalid_shop", "店铺域名没填");
  const [, inAdmin] = ADMIN_ADDRESS.exec(text) ?? [];
  if (inAdmin) return inAdmin + SHOP_SUFFIX;
  const [host = ""] = text.replace(/^https?:\/\//, "").split("/");
  const handle = host.endsWith(SHOP_SUFFIX) ? host.slice(0, -SHOP_SUFFIX.length) : host;
  if (HANDLE.test(handle)) return handle + SHOP_SUFFIX;
  throw new ShopifyBrokerError(
    "invalid_shop",
    `店铺域名看不懂。填 ${EXAMPLE_SHOP}，或者直接把后台地址栏那一整串粘进来`,
  );
}
