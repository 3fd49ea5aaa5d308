/*
 * Plays the Admin API for a list of shops, all behind one local server. A request is matched to
 * its shop by the access token, its document is recorded, and `answer` runs it through `select`
 * over records built from that `Shop`. The token route writes a new token into the same `Shop`
 * object, so the next API request is checked against the new one. `start` has to finish before
 * `origins` is of use.
 */
import { randomBytes } from "node:crypto";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { Hono } from "hono";
import { select } from "./graphql.ts";
import { serveApp } from "./serve.ts";
import type { Scope } from "./start-runtime.ts";

export interface Shop {
  domain: string;
  /**
   * The one token that is good at the moment. A trade overwrites it in place.
   */
  token: string;
  name: string;
  /**
   * Reported to the app as its access scopes, and also what decides which root fields it may read.
   */
  scopes: string[];
  /** Of the shop's own app, which trades them for a token. */
  client: { id: string; secret: string };
  /** Codes, such as "DE". */
  countries: string[];
}

/** What a root field needs, as the shop grants it. */
const SCOPE_OF: Readonly<Record<string, string>> = {
  markets: "read_markets",
  deliveryProfiles: "read_shipping",
  themes: "read_themes",
};

/** The Admin API of some shops. It refuses other tokens, fields that it doesn't have, and what a shop hasn't granted. */
export class ShopifyStandIn {
  readonly shops: readonly Shop[];
  /** For the runtime's setting. */
  origins: string[] = [];
  /** Every document that came with a good token. */
  readonly documents: { shop: string; query: string; variables: unknown }[] = [];

  /** How many tokens were given out. Each ends the one before. */
  trades = 0;
  /** Called by the next request, whose answer is decided and waits for it. */
  hold: (() => Promise<unknown>) | undefined;

  constructor(shops: readonly Shop[]) {
    this.shops = shops;
  }

  async start(scope: Scope): Promise<this> {
    const app = new Hono();
    app.post("/admin/api/2026-10/graphql.json", async (context) => {
      // Looked up before the wait below, so a token that is good on arrival stays good for this
      // request even if a trade replaces it meanwhile.
      const shop = this.shops.find(({ token }) => token === context.req.header("x-shopify-access-token"));
      const { hold } = this;
      // Cleared before it is awaited, so other requests get through while this one is held,
      // including those that the hook itself makes.
      this.hold = undefined;
      await hold?.();
      if (!shop) return context.json({ errors: "[API] Invalid API key or access token (unrecognized login)" }, 401);
      const { query, variables } = recordOf(await context.req.json());
      // Recorded only past the token check and before the query is judged, so a document that ends
      // in an error is listed too.
      this.documents.push({ shop: shop.domain, query: textOf(query), variables });
      return context.json(answer(shop, textOf(query)));
    });
    app.post("/admin/oauth/access_token", async (context) => {
      const { client_id, client_secret, grant_type } = recordOf(await context.req.json());
      // Id and secret must belong to the same shop; one shop's id with another's secret finds
      // nothing.
      const shop = this.shops.find(({ client }) => client.id === client_id && client.secret === client_secret);
      if (!shop || grant_type !== "client_credentials") return context.json({ error: "invalid_client" }, 400);
      this.trades += 1;
      // This is what ends the old token, as the API route compares with the current value alone.
      shop.token = `shpat_${randomBytes(16).toString("hex")}`;
      return context.json({ access_token: shop.token, scope: shop.scopes.join(","), expires_in: 86_399 });
    });
    const url = await serveApp(scope, app);
    // The shops share one URL, since the token and not the host tells them apart.
    this.origins = this.shops.map(({ domain }) => `https://${domain}=${url}`);
    return this;
  }
}

export async function startShopify(scope: Scope, shops: readonly Partial<Shop>[] = [{}]): Promise<ShopifyStandIn> {
  // Given fields win, as they are spread last, and the spread is shallow: a given `client`
  // replaces both id and secret. The default `[{}]` makes one shop, `shop-1.myshopify.com`, with
  // every scope in `SCOPE_OF`.
  const all = shops.map((shop, index) => ({
    domain: `shop-${index + 1}.myshopify.com`,
    token: `shpat_${String(index + 1).repeat(32)}`,
    name: `Shop ${index + 1}`,
    scopes: ["read_markets", "read_shipping", "read_themes"],
    countries: ["DE"],
    client: { id: `client-${index + 1}`, secret: `shpss_${String(index + 1).repeat(32)}` },
    ...shop,
  }));
  return new ShopifyStandIn(all).start(scope);
}

function answer(shop: Shop, query: string): unknown {
  // Mutations aren't carried out or checked against scopes. They get this fixed answer, and
  // `documents` shows what was asked.
  if (/^\s*mutation\b/.test(query)) return { data: { done: true } };
  try {
    // `select` asks this about root fields only. A field that isn't in `SCOPE_OF`, such as `shop`,
    // is open to any app.
    const denied = (field: string): boolean => {
      const scope = SCOPE_OF[field];
      return scope !== undefined && !shop.scopes.includes(scope);
    };
    return { data: select(query, recordsOfShop(shop), denied) };
  } catch (error) {
    // Sent with status 200, so a caller has to look for `errors` in the body to notice a failure.
    return { errors: [{ message: (error as Error).message }] };
  }
}

/**
 * The keys here are the schema: `select` fails on a field that a record lacks, so a new field in a
 * query has to be added here. Each country shows up twice. "DE" becomes a region of the market and
 * a country of the delivery zone, so both change with `countries`.
 */
function recordsOfShop({ domain, name, scopes, countries }: Shop): Record<string, unknown> {
  const regions = { nodes: countries.map((code) => ({ name: code, code })) };
  const zone = {
    name: "Zone",
    countries: countries.map((countryCode) => ({ code: { countryCode, restOfWorld: false } })),
  };
  return {
    shop: { name, myshopifyDomain: domain },
    currentAppInstallation: { accessScopes: scopes.map((handle) => ({ handle })) },
    markets: {
      nodes: [
        { id: "gid://shopify/Market/1", name: "Home", status: "ACTIVE", conditions: { regionsCondition: { regions } } },
      ],
    },
    deliveryProfiles: {
      nodes: [
        {
          profileLocationGroups: [
            {
              locationGroupZones: {
                nodes: [{ zone, methodDefinitions: { nodes: [{ name: "Standard", active: true }] } }],
              },
            },
          ],
        },
      ],
    },
    themes: {
      nodes: [
        {
          id: "gid://shopify/OnlineStoreTheme/1",
          name: "Main",
          role: "MAIN",
          files: { nodes: [{ filename: "config/settings_data.json", body: { content: '{"current":{}}' } }] },
        },
      ],
    },
  };
}
