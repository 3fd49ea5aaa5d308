/*
 * Maps each data source to the domain and range that a position must be allowed to read, and asks
 * the role policy about it. One function answers with a boolean, for filtering; the other throws,
 * for a source that the caller named.
 */
import { ApiError, type GatewayDeps } from "@plenvaro/api";
import type { DataSourceId } from "@plenvaro/deck/blocks";
import type { AccessRequest } from "@plenvaro/roles";

type Roles = Pick<GatewayDeps, "roles">;

interface SourceRight {
  domain: string;
  range: AccessRequest["range"];
}

/**
 * Shop and tracking share this object, so a change to it changes the right to both.
 */
const ORDERS: SourceRight = { domain: "order", range: "assigned" };
const brandWide = (domain: string): SourceRight => ({ domain, range: "workspace" });

/** What the role policy has to let a position read, before it sees a source's figures. */
const SOURCE_RIGHTS: Record<DataSourceId, SourceRight> = {
  approvals: { domain: "approval", range: "own" },
  shop: ORDERS,
  tracking: ORDERS,
  reviews: { domain: "product", range: "assigned" },
  email_marketing: { domain: "customer", range: "assigned" },
  csat: brandWide("support"),
  ga4: brandWide("analytics"),
  gsc: brandWide("search"),
  site: brandWide("site"),
  ads: brandWide("ads"),
  ads_meta: brandWide("ads"),
  ads_google: brandWide("ads"),
  ads_tiktok: brandWide("ads"),
  ads_x: brandWide("ads"),
  social: brandWide("social"),
  kol: brandWide("creator"),
  pr: brandWide("pr"),
  design: brandWide("design"),
  amazon: brandWide("amazon"),
  b2b: brandWide("b2b"),
};

export function mayReadSource({ roles }: Roles, assignment_id: string, source: DataSourceId): boolean {
  const { domain, range } = SOURCE_RIGHTS[source];
  // For `reviews` this asks for "product" over "assigned", then over "workspace", and either is
  // enough. For a brand-wide source both questions are the same.
  const mayRead = (range: SourceRight["range"]) =>
    roles.can(assignment_id, domain, "read", { range, sensitivity: "internal" });
  // "assigned" is refused to an assignment without ranges, and one that reads the whole brand needs none.
  return mayRead(range) || mayRead("workspace");
}

export function assertQueryAllowed(deps: Roles, assignment_id: string, source: DataSourceId): void {
  if (mayReadSource(deps, assignment_id, source)) return;
  // The details name the narrower right from the table: a refused `reviews` carries the domain
  // "product" and the range "assigned", though reading the whole workspace would also have done.
  throw new ApiError("forbidden", `无权读这个数据源：${source}`, { details: { source, ...SOURCE_RIGHTS[source] } });
}
