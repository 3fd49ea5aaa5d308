/** By service: the kind of connection that roles speak of. */
const ROLE_CONNECTOR_KIND: ReadonlyMap<string, string> = new Map([
  ["gmail", "email"],
  ["email", "email"],
  ["ga4", "analytics"],
  ["gsc", "search_console"],
  ["meta_ads", "ads_meta"],
  ["feishu_minutes", "meeting_notes"],
]);
const STOREFRONT_SERVICES: ReadonlySet<string> = new Set(["shopify"]);

/** The kinds of connection that a service serves. */
export function kindsOfService(service: string): string[] {
  const kind = ROLE_CONNECTOR_KIND.get(service);
  return [...(kind === undefined ? [] : [kind]), ...(STOREFRONT_SERVICES.has(service) ? ["shop"] : [])];
}

export interface ConnectionNeed {
  kind: string;
  /** Without it, the role's own work can't be done. */
  required: boolean;
}

const need = (kind: string, required = false): ConnectionNeed => ({ kind, required });

const NEEDS_BY_ROLE: ReadonlyMap<string, readonly ConnectionNeed[]> = new Map<string, readonly ConnectionNeed[]>([
  ["ads.meta", [need("ads_meta", true), need("shop")]],
  ["b2b.sales", [need("email", true)]],
  ["dtc.live-chat", [need("shop")]],
  ["dtc.seo", [need("search_console", true), need("analytics"), need("shop")]],
  ["dtc.store", [need("shop", true), need("analytics")]],
  ["dtc.support", [need("email", true), need("shop")]],
  ["pr.press", [need("email", true)]],
  ["site.shopify-build", [need("shop", true)]],
  ["site.shopify-theme", [need("shop", true)]],
  ...["tiktok", "youtube", "instagram", "x", "facebook"].map(
    (platform) => [`kol.${platform}`, [need("email", true)]] as const,
  ),
]);

/** The connections that a role works with. A role that was made from another needs what that one needs. */
export function needsOfRole(baseRoleId: string): readonly ConnectionNeed[] {
  return NEEDS_BY_ROLE.get(baseRoleId) ?? [];
}
