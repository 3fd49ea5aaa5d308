import { ApiError, type ApiErrorCode } from "@plenvaro/api";
import { type ConnectErrorCode, isConnectAdapterError } from "@plenvaro/connect-adapter";
import { ShopifyBrokerError, type ShopifyBrokerErrorCode } from "../shopify/shop-domain.ts";

/** A person whose session is fine must not be signed out because a provider refuses the brand's credentials. */
const CONNECT_CODES: Readonly<Partial<Record<ConnectErrorCode, ApiErrorCode>>> = {
  connection_not_allowed: "conflict",
  unauthenticated: "provider_error",
};

const SHOP_CODES: Readonly<Record<ShopifyBrokerErrorCode, ApiErrorCode>> = {
  invalid_shop: "invalid_input",
  rejected: "invalid_input",
  unreachable: "provider_unavailable",
  not_found: "not_found",
  key_missing: "key_missing",
};

/** The details stay here: they may hold what a provider said. */
export async function asApiErrors<Result>(run: () => Promise<Result>): Promise<Result> {
  try {
    return await run();
  } catch (error) {
    const code = isConnectAdapterError(error)
      ? (CONNECT_CODES[error.code] ?? (error.code as ApiErrorCode))
      : error instanceof ShopifyBrokerError && SHOP_CODES[error.code];
    throw code ? new ApiError(code, (error as Error).message, { cause: error }) : error;
  }
}
