/*
 * Serves the routes for companies and their brands, up to moving a signed-in person from one brand
 * to another. Handlers pass the actor from personOf to the port, which refuses a run's token
 * before anything else is read from the request. One port serves all requests, so the actor and
 * the company id in each call tell it whose view is wanted. Apart from creating a company, which
 * requires a brand owner here, whether the actor may touch a given company is left to the port.
 * Switching ends in handOver, which chooses how the new session travels back.
 */
import type { Actor, JsonObject } from "@plenvaro/contracts";
import { z } from "zod";
import { ok } from "../gateway/envelopes.ts";
import type { GatewayDeps } from "../gateway/gateway-deps.ts";
import { refuseRuntimeToken, requireBrandOwner } from "../gateway/guards.ts";
import { body } from "../gateway/request-body.ts";
import { param, resolveActor } from "../gateway/request-context.ts";
import { route, type Route, type RouteContext, type RouteParameter } from "../gateway/route.ts";
import { setSessionCookie } from "../gateway/session-cookie.ts";
import type { OrganizationMember, OrganizationRole } from "../identity/records.ts";

/**
 * Takes the actor in every call because the port isn't bound to a brand or a person. The methods
 * that concern one company also take its id straight from the path, where it is only text that the
 * client chose, so an implementation has to check it against the actor.
 */
export interface OrganizationsPort {
  list(actor: Actor): OrganizationView[];
  create(actor: Actor, input: NewCompany): OrganizationView;
  update(actor: Actor, org_id: string, input: CompanyDetails): OrganizationView;
  members(actor: Actor, org_id: string): MemberRow[];
  brands(actor: Actor, org_id: string): Promise<BrandRow[]>;
  addBrand(actor: Actor, org_id: string, input: { name: string }): Promise<BrandRow>;
  /**
   * The result contains a live session token. It has to go through handOver and not straight into
   * a response.
   */
  switchBrand(actor: Actor, org_id: string, workspace_id: string): BrandSession;
}

/** A company as one person sees it. */
export interface OrganizationView {
  id: string;
  legal_name: string;
  domain?: string;
  discoverable: boolean;
  owner_id: string;
  /** The viewer's. */
  role: OrganizationRole;
  cloud_org_id?: string;
  brands: number;
  /** The active ones. */
  members: number;
  solo: boolean;
  mode: string;
  mode_changed_at?: string;
  mode_changed_by?: string;
  mode_changed_by_name?: string;
  /**
   * Either true or absent, never false, so test for its presence.
   */
  mode_notice_seen?: true;
  created_at: string;
}

export interface MemberRow extends OrganizationMember {
  name: string;
  email: string;
  /** The company's brands in which the person is an active member. */
  brands: string[];
}

/** A line of the brand switcher. Its counts are of the viewer's own cards. */
export interface BrandRow {
  workspace_id: string;
  name: string;
  logo?: string;
  current: boolean;
  vertical?: string;
  storefront_platform?: string;
  /** Without those that are decided in the browser extension. */
  pending_approvals: number;
  alerts: number;
  sales_today?: { amount: number; currency: string };
  /** What the brand does while nobody has it open. */
  background?: JsonObject;
}

/**
 * Both a reply and a secret: with session_token taken out, what remains is what a cookie caller
 * gets to see.
 */
export interface BrandSession {
  workspace_id: string;
  name: string;
  session_token: string;
  expires_at?: string;
}

const companyBody = z.object({
  legal_name: z.string().max(200).optional(),
  domain: z.string().max(253).optional(),
  discoverable: z.boolean().optional(),
});
/**
 * Lifts the optional mark from legal_name alone: { domain: "example.com" } fails here but passes
 * as an update. An empty legal_name still passes, since only its maximum length is checked.
 */
const newCompanyBody = companyBody.required({ legal_name: true });
/**
 * Limits the length only, so a blank name reaches the port.
 */
const brandBody = z.object({ name: z.string().max(200) });

/** What is left out stays as it is. A blank `domain` removes it. */
export type CompanyDetails = z.infer<typeof companyBody>;
export type NewCompany = z.infer<typeof newCompanyBody>;

const ORGANIZATION: RouteParameter = { name: "id", in: "path", required: true, description: "公司的 id" };
const BRAND: RouteParameter = { name: "workspace_id", in: "path", required: true, description: "品牌的 id" };
/**
 * The const assertion keeps "bearer" a literal type. Widened to string, it would no longer fit a
 * declaration that accepts only certain auth values.
 */
const SIGNED_IN = { tag: "organization", auth: "bearer" } as const;
const BRAND_ROW = "{ workspace_id, name, logo?, current, vertical?, storefront_platform?, pending_approvals, alerts }";

/**
 * Unlike the organisation routes that take a portOf function, this takes a finished port, because
 * a company spans several brands and isn't found through the caller's current one.
 */
export function organizationRoutes(port: OrganizationsPort): Route[] {
  return [
    route(
      {
        ...SIGNED_IN,
        method: "get",
        path: "/v1/organizations",
        operationId: "listOrganizations",
        summary: "我所在的公司",
        returns: "[{ id, legal_name, domain?, discoverable, owner_id, role, brands, members, solo, mode, created_at }]",
      },
      (context, deps) => ok(context, port.list(personOf(context, deps))),
    ),
    route(
      {
        ...SIGNED_IN,
        method: "post",
        path: "/v1/organizations",
        operationId: "createOrganization",
        summary: "建一家公司，建的人就是它的所有者；当前品牌还没挂在哪一家下面的，就挂到它下面",
        body: newCompanyBody,
        returns: "建好的公司，形状同列表里的一条",
      },
      async (context, deps) => {
        // Checks the caller's role before the body is read, so somebody who doesn't own the
        // current brand is turned away without learning whether the input was valid.
        requireBrandOwner(context, deps);
        // Arguments are evaluated from left to right: the actor is settled first, then the body is
        // parsed, and create runs only when both have succeeded. The same order holds in the other
        // routes that take a body.
        return ok(context, port.create(personOf(context, deps), await body(context, newCompanyBody)), 201);
      },
    ),
    route(
      {
        ...SIGNED_IN,
        method: "patch",
        path: "/v1/organizations/:id",
        operationId: "updateOrganization",
        summary: "改公司的全称、域名，或同事能不能在局域网里找到它",
        params: [ORGANIZATION],
        body: companyBody,
        returns: "改完的公司，形状同列表里的一条",
      },
      async (context, deps) =>
        ok(context, port.update(personOf(context, deps), param(context, "id"), await body(context, companyBody))),
    ),
    route(
      {
        ...SIGNED_IN,
        method: "get",
        path: "/v1/organizations/:id/members",
        operationId: "listOrganizationMembers",
        summary: "公司的成员，已经离开的也在",
        params: [ORGANIZATION],
        returns: "[{ person_id, name, email, role, joined_at, left_at?, brands }]",
      },
      (context, deps) => ok(context, port.members(personOf(context, deps), param(context, "id"))),
    ),
    route(
      {
        ...SIGNED_IN,
        method: "get",
        path: "/v1/organizations/:id/brands",
        operationId: "listBrands",
        summary: "公司的品牌，各有几张卡在等我",
        params: [ORGANIZATION],
        returns: `[${BRAND_ROW}]`,
      },
      async (context, deps) => ok(context, await port.brands(personOf(context, deps), param(context, "id"))),
    ),
    route(
      {
        ...SIGNED_IN,
        method: "post",
        path: "/v1/organizations/:id/brands",
        operationId: "addBrand",
        summary: "给公司加一个品牌，加的人就是它的所有者",
        params: [ORGANIZATION],
        body: brandBody,
        returns: BRAND_ROW,
      },
      async (context, deps) =>
        ok(
          context,
          await port.addBrand(personOf(context, deps), param(context, "id"), await body(context, brandBody)),
          201,
        ),
    ),
    route(
      {
        ...SIGNED_IN,
        method: "post",
        path: "/v1/organizations/:id/brands/:workspace_id/switch",
        operationId: "switchBrand",
        summary: "换到公司的另一个品牌：发一个那边的新会话",
        params: [ORGANIZATION, BRAND],
        returns: "{ workspace_id, name, expires_at }；带 cookie 来的换 cookie，带 Authorization 来的另有 session_token",
        humanOnly: "换品牌会发一个新的登录会话",
      },
      (context, deps) => {
        // Settled before switchBrand is called, so a run's token is refused before a new session
        // can be issued.
        const actor = personOf(context, deps);
        // Both ids come from the path, and the port receives them as a pair, so it can check that
        // the brand belongs to that company.
        return handOver(context, deps, port.switchBrand(actor, param(context, "id"), param(context, "workspace_id")));
      },
    ),
  ];
}

/** These routes reach beyond the brand to which a run's token is bound. */
function personOf(context: RouteContext, deps: GatewayDeps): Actor {
  // Has to come first: resolveActor alone would not carry the refusal, and each route here relies
  // on this function for it.
  refuseRuntimeToken(context);
  return resolveActor(context, deps);
}

/** The new session goes the way that the old one came, so a page's scripts can't read what its cookie hides. */
function handOver(context: RouteContext, deps: GatewayDeps, session: BrandSession): Response {
  // A header of only spaces trims to an empty string and counts as absent, so that caller is
  // treated as one who came with a cookie. With a real header the whole session goes back,
  // session_token included, since such a client has to store the token itself.
  if (context.req.header("Authorization")?.trim()) return ok(context, session);
  // Takes the token out of the object that becomes the body. A field added to BrandSession later
  // ends up in visible and is sent to the page, so another secret would have to be taken out here
  // too.
  const { session_token, ...visible } = session;
  setSessionCookie(context, deps, session_token);
  // Leaves workspace_id, name and, if set, expires_at.
  return ok(context, visible);
}
