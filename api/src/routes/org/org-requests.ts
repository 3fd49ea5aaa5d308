/*
 * Holds the schemas shared by organisation routes and the factory that gives those routes their
 * common frame. A route built here resolves the actor, obtains the port for that actor, runs the
 * handler and wraps its result in the success envelope. The stricter kinds are the open kind with
 * a guard run in front.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ok } from "../../gateway/envelopes.ts";
import { holdsOwnerRole, refuseRuntimeToken, requireBrandOwner } from "../../gateway/guards.ts";
import { queryParams } from "../../gateway/query-values.ts";
import { param, resolveActor } from "../../gateway/request-context.ts";
import { route, type Route, type RouteContext, type RouteDeclaration } from "../../gateway/route.ts";

/**
 * Trimming comes before the length checks, so "   " becomes empty and is refused, and the stored
 * id has no outer spaces.
 */
export const idText = z.string().trim().min(1).max(300);
export const nameText = z.string().trim().min(1).max(200);
/**
 * A kind has 1 to 40 characters: a lowercase letter, then up to 39 lowercase letters or
 * underscores.
 */
export const rangeBody = z.object({ kind: z.string().regex(/^[a-z][a-z_]{0,39}$/), id: idText });
export const rangesBody = z.array(rangeBody).max(500);

interface OrgRequest<Port> {
  port: Port;
  actor: Actor;
  context: RouteContext;
  /** The path's parameter of that name. */
  path: (name: string) => string;
  /**
   * A function, so the role is looked up only when a handler asks.
   */
  isOwner: () => boolean;
}

type OrgDeclaration = Omit<RouteDeclaration, "tag" | "auth" | "params"> & {
  query?: Record<string, string>;
  status?: 201;
};

type OrgRoute<Port> = (declaration: OrgDeclaration, answer: (request: OrgRequest<Port>) => unknown) => Route;

/**
 * The kinds of route on a brand's organisation: for any member and their runs, for a member in person, whose right the
 * port decides, and for a person who owns the brand.
 */
export function orgRouteKinds<Port>(
  portOf: (actor: Actor) => Promise<Port>,
  tag = "org",
): Record<"forMembers" | "forPeople" | "forOwners", OrgRoute<Port>> {
  const forMembers: OrgRoute<Port> = ({ query = {}, status, ...declaration }, answer) =>
    route({ ...declaration, tag, auth: "bearer", params: queryParams(query) }, async (context, deps) => {
      const actor = resolveActor(context, deps);
      const path = (name: string) => param(context, name);
      const isOwner = () => holdsOwnerRole(deps, actor);
      const result = await answer({ port: await portOf(actor), actor, context, path, isOwner });
      // Only null and undefined become {}; an empty list, 0 or false is sent as it is.
      return ok(context, result ?? {}, status);
    });
  const guardedBy =
    (guard: typeof requireBrandOwner): OrgRoute<Port> =>
    (declaration, answer) => {
      const open = forMembers(declaration, answer);
      // Reuses the declaration that forMembers has completed, so tag, auth and params stay the
      // same for each kind.
      return route(open.declaration, (context, deps) => {
        // Runs before the open handler, so a caller whom the guard refuses by throwing never
        // causes portOf to be called.
        guard(context, deps);
        return open.handler(context, deps);
      });
    };
  return { forMembers, forPeople: guardedBy(refuseRuntimeToken), forOwners: guardedBy(requireBrandOwner) };
}
