import type { AccessRequest } from "@plenvaro/roles";
import type { Context } from "hono";
import type { ZodType } from "zod";
import type { GatewayDeps } from "./gateway-deps.ts";
import type { GatewayEnv } from "./request-context.ts";

export type RouteContext = Context<GatewayEnv>;

/** What the role policy has to allow the request's assignment. */
export interface AuthzRequirement extends AccessRequest {
  domain: string;
  op: string;
}

export interface RouteParameter {
  name: string;
  in: "path" | "query" | "header";
  required?: boolean;
  description: string;
}

/** All that the gateway, `/openapi.json` and the remote-assist rules know about a route. */
export interface RouteDeclaration {
  method: "get" | "post" | "put" | "patch" | "delete";
  /** Begins with "/v1". A segment ":name" is a path parameter. */
  path: string;
  operationId: string;
  summary: string;
  tag: string;
  auth: "bearer" | "public";
  /** The route acts for one assignment of the caller, which `X-Assignment` names. */
  assignment?: boolean;
  authz?: AuthzRequirement;
  authzBypass?(context: RouteContext): boolean;
  params?: RouteParameter[];
  body?: ZodType;
  /** For a route that reads more than the usual megabyte. */
  maxBodyBytes?: number;
  /** What a larger body is refused with, in place of the usual sentence. */
  tooLarge?: string;
  returns: string;
  scopes?: string[];
  /** Why a remote assistant may not call it. */
  humanOnly?: string;
}

export type RouteHandler = (context: RouteContext, deps: GatewayDeps) => Response | Promise<Response>;

export interface Route {
  declaration: RouteDeclaration;
  handler: RouteHandler;
}

export function route(declaration: RouteDeclaration, handler: RouteHandler): Route {
  return { declaration, handler };
}

/** The role policy is asked about an assignment, so `authz` needs one too. */
export function needsAssignment({ assignment, authz }: RouteDeclaration): boolean {
  return assignment === true || authz !== undefined;
}
