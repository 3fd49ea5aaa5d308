import { numberOf, recordOf, textOf } from "@plenvaro/contracts/lenient";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { ShopifyBrokerError } from "./shop-domain.ts";

/** A shop's own app, which a person made in Shopify's Dev Dashboard. */
export interface DevApp {
  shop: string;
  client_id: string;
  client_secret: string;
}

export interface AccessToken {
  token: string;
  lasts_ms: number;
}

const TIMEOUT_MS = 20_000;

/** Trades the app's credentials for a token. The shop's domain is always one of Shopify's. `originOf` says where a provider's address really is. */
export async function requestAccessToken(
  { shop, client_id, client_secret }: DevApp,
  originOf: (origin: string) => string,
): Promise<AccessToken> {
  let status: number;
  let answer: unknown;
  try {
    const response = await fetch(`${originOf(`https://${shop}`)}/admin/oauth/access_token`, {
      method: "POST",
      headers: { "content-type": "application/json", accept: "application/json" },
      body: JSON.stringify({ client_id, client_secret, grant_type: "client_credentials" }),
      // A redirect would carry the secret to another site.
      redirect: "error",
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    status = response.status;
    answer = await response.json().catch(() => undefined);
  } catch (cause) {
    throw new ShopifyBrokerError("unreachable", `连不上 ${shop}，看看网络，稍后再试`, { cause });
  }
  const { access_token, expires_in } = recordOf(answer);
  const token = textOf(access_token);
  if (status === 200 && token !== "") {
    return { token, lasts_ms: (numberOf(expires_in) ?? DAY_MS / 1000) * 1000 };
  }
  if (status >= 500 || status === 429) throw new ShopifyBrokerError("unreachable", `Shopify 暂时没有答复（${status}）`);
  if (status === 404) throw new ShopifyBrokerError("invalid_shop", `没有这家店：${shop}`);
  throw new ShopifyBrokerError("rejected", "Shopify 不认这对客户端 ID 和密钥。核对一下，并确认这个应用已经装进这家店");
}
