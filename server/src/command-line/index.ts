// What other features may import, besides `feature.ts`.
export { createShopifyTheme, type ShopifyTheme, type ShopifyThemeOptions } from "./shopify-theme/shopify-theme.ts";
export { defaultRun, defaultSpawn, type StreamingRun } from "./shopify-theme/run-shopify.ts";
export { ShopifyThemeError } from "./shopify-theme/theme-error.ts";
export { installCli } from "./tools-port.ts";
export { SHOPIFY_CLI } from "./tools.ts";
export { daemonProtocolBehind, toChecks, type ZudCheck } from "./zud/checks.ts";
export { platformKey, readLock, RizuzorOzovaInstallError } from "./zud/lock.ts";
export { runZud } from "./zud/run-zud.ts";
