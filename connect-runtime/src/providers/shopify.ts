/*
 * Connects a Shopify shop by a domain and an API key that the person types in, and runs Admin
 * GraphQL documents there. The typed fields are normalised first; later the key travels in
 * Shopify's own header and the domain becomes the host of the address. The profile and the
 * `graphql` action both go through `ask`, which also passes on whether the document writes.
 */
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import { z } from "zod";
import { RuntimeError } from "../runtime-error.ts";
import { type Account, defineAction, type Provider } from "./provider.ts";

const API_VERSION = "2026-10";
/**
 * Anchored at both ends, it takes a single label before the fixed ending: `my-shop.myshopify.com`
 * passes, while `a.b.myshopify.com`, a leading hyphen or an added path doesn't.
 */
const SHOP_DOMAIN = /^[a-z0-9][a-z0-9-]*\.myshopify\.com$/;
const PROFILE_QUERY = "query { shop { name myshopifyDomain } currentAppInstallation { accessScopes { handle } } }";

export const shopify: Provider = {
  service: "shopify",
  displayName: "Shopify",
  auth: {
    type: "api_key",
    fields: [
      { name: "shopDomain", secret: false },
      { name: "apiKey", secret: true },
    ],
    // A missing domain counts as empty and fails the pattern like a wrong one.
    parse({ shopDomain = "", apiKey = "" }) {
      const domain = shopDomain.trim().toLowerCase();
      // It says where the token is sent.
      if (!SHOP_DOMAIN.test(domain)) throw new RuntimeError("invalid_input", "店铺域名要写成 xxx.myshopify.com。");
      return { shopDomain: domain, apiKey: apiKey.trim() };
    },
  },
  headersFor: (credentials): Record<string, string> =>
    credentials.type === "api_key" ? { "x-shopify-access-token": credentials.fields.apiKey ?? "" } : {},
  async profileOf(account) {
    // `false` because a POST counts as a write unless told otherwise, and this query only reads.
    const answer = recordOf(await ask(account, { query: PROFILE_QUERY }, false));
    const { shop, currentAppInstallation: installation } = recordOf(answer.data);
    const scopes = recordsOf(recordOf(installation).accessScopes).map(({ handle }) => textOf(handle));
    const { name, myshopifyDomain } = recordOf(shop);
    return { accountId: textOf(myshopifyDomain), displayName: textOf(name), grantedScopes: scopes };
  },
  actions: [
    defineAction({
      name: "graphql",
      description: "Runs a document of the Admin GraphQL API. The answer holds its `data` and `errors`.",
      input: z.strictObject({
        query: z.string().min(1),
        variables: z.record(z.string(), z.unknown()).optional(),
      }),
      runsDocuments: true,
      // The word may also stand in a text or a comment, and then a key is asked for in vain.
      writes: ({ query }) => /\bmutation\b/.test(query),
      // The same test as in `writes`. The two have to agree, or a document would be announced as a
      // read and sent as a write.
      run: (input, account) => ask(account, input, /\bmutation\b/.test(input.query)),
    }),
  ],
};

function ask(account: Account, document: { query: string; variables?: unknown }, writes: boolean): Promise<unknown> {
  const url = `https://${account.fields.shopDomain}/admin/api/${API_VERSION}/graphql.json`;
  return account.request(url, { method: "POST", json: document, writes });
}
