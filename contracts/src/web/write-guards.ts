import { plainHost, webAddressOf } from "./hosts.ts";

/** Pages on which a click changes a live account, so that an agent's writes there are guarded. */
export interface BrowserWriteGuard {
  host: string;
  path_prefix: string;
  /** What a person calls these pages. */
  label: string;
}

/** A feature that works in such a back office adds its pages. */
export const BROWSER_WRITE_GUARDS: readonly BrowserWriteGuard[] = [
  { host: "ads.google.com", path_prefix: "/aw", label: "Google Ads 后台" },
  { host: "adsmanager.facebook.com", path_prefix: "/adsmanager", label: "Meta 广告后台" },
  { host: "business.facebook.com", path_prefix: "/adsmanager", label: "Meta 广告后台" },
  { host: "www.facebook.com", path_prefix: "/adsmanager", label: "Meta 广告后台" },
  { host: "admin.shopify.com", path_prefix: "/store", label: "Shopify 后台" },
];

export function browserWriteGuardOf(address: string): BrowserWriteGuard | undefined {
  const url = webAddressOf(address);
  if (!url) return undefined;
  const host = plainHost(url.hostname);
  return BROWSER_WRITE_GUARDS.find(
    (guard) => guard.host === host && `${url.pathname}/`.startsWith(`${guard.path_prefix}/`),
  );
}
