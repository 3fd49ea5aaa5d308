// What other features may import, besides `feature.ts`.
export { type CatalogueEntry, catalogueEntry, CONNECTION_CATALOGUE } from "./catalogue/services.ts";
export { normalizeShopDomain, ShopifyBrokerError } from "./shopify/shop-domain.ts";
