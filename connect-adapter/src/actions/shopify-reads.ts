import type { ReadInputRule } from "./read-guard.ts";

/** The provider's action that runs any GraphQL document. It runs here only with the documents below. */
export const SHOPIFY_GRAPHQL_ACTION = "shopify.graphql";

/** A read that stands in the catalogue like an action, with a document that nobody can change. */
export interface ShopifyRead extends ReadInputRule {
  document: string;
  /** The access scopes that the shop has to have granted. */
  scopes: readonly string[];
  /** What is read, in words. */
  what: string;
}

export const SHOPIFY_READS: readonly ShopifyRead[] = [
  {
    action_id: "shopify.ws_read_markets",
    variables: [],
    scopes: ["read_markets"],
    what: "市场和各自的国家",
    document: `query Markets {
  markets(first: 50) {
    nodes {
      id
      name
      status
      conditions {
        regionsCondition {
          regions(first: 250) {
            nodes {
              name
              ... on MarketRegionCountry {
                code
              }
            }
          }
        }
      }
    }
  }
}`,
  },
  {
    action_id: "shopify.ws_read_shipping_zones",
    variables: [],
    scopes: ["read_shipping"],
    what: "配送区域和各自的国家",
    document: `query ShippingZones {
  deliveryProfiles(first: 10) {
    nodes {
      profileLocationGroups {
        locationGroupZones(first: 50) {
          nodes {
            zone {
              name
              countries {
                code {
                  countryCode
                  restOfWorld
                }
              }
            }
            methodDefinitions(first: 20) {
              nodes {
                name
                active
              }
            }
          }
        }
      }
    }
  }
}`,
  },
  {
    action_id: "shopify.ws_read_theme_settings",
    variables: [],
    scopes: ["read_themes"],
    what: "线上主题的设置",
    document: `query ThemeSettings {
  themes(first: 1, roles: [MAIN]) {
    nodes {
      id
      name
      role
      files(filenames: ["config/settings_data.json"], first: 1) {
        nodes {
          filename
          body {
            ... on OnlineStoreThemeFileBodyText {
              content
            }
          }
        }
      }
    }
  }
}`,
  },
];

const READS = new Map(SHOPIFY_READS.map((read) => [read.action_id, read]));

export function shopifyReadSpec(actionId: string): ShopifyRead | undefined {
  return READS.get(actionId);
}
