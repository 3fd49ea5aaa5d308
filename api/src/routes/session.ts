/*
 * Tells signed-in callers who they are and what state their credential is in, and signs them out.
 * The routes need a bearer credential and read the principal or the token from the request
 * context, so nothing in the path or body can point them at another person. Signing out has to
 * undo both the stored token and the cookie.
 */
import { ok } from "../gateway/envelopes.ts";
import { liveAssignmentsOf, principalOf, tokenOf } from "../gateway/request-context.ts";
import { route, type Route } from "../gateway/route.ts";
import { clearSessionCookie } from "../gateway/session-cookie.ts";
import type { Person } from "../identity/records.ts";

/**
 * `as const` keeps the literal types, since `bearer` would otherwise widen to a plain string when
 * it is spread into a declaration.
 */
const SIGNED_IN = { tag: "identity", auth: "bearer" } as const;

export function sessionRoutes(): Route[] {
  return [
    route(
      {
        ...SIGNED_IN,
        method: "get",
        path: "/v1/me",
        operationId: "getMe",
        summary: "我是谁，在这个品牌里有哪些岗位",
        returns: "{ person, workspace_id, assignments: [{ id, role_id }] }",
      },
      (context, { identity, roles }) => {
        const principal = principalOf(context);
        // The person goes through `personView` and the assignments are cut down to two fields, so
        // the answer doesn't grow when the records do.
        return ok(context, {
          person: personView(identity.requirePerson(principal.person_id)),
          workspace_id: principal.workspace_id,
          assignments: liveAssignmentsOf(roles, principal).map(({ id, role_id }) => ({ id, role_id })),
        });
      },
    ),
    route(
      {
        ...SIGNED_IN,
        method: "get",
        path: "/v1/auth/session",
        operationId: "getSession",
        summary: "当前凭据的状态",
        returns: "{ kind, person_id, workspace_id, expires_at?, revoked }",
      },
      (context, { identity }) => ok(context, identity.tokenInfo(tokenOf(context))),
    ),
    route(
      {
        ...SIGNED_IN,
        method: "delete",
        path: "/v1/auth/session",
        operationId: "endSession",
        summary: "退出登录：当前凭据作废",
        returns: "{ revoked }",
      },
      (context, deps) => {
        // Revoking comes first, so if it throws, the cookie isn't cleared and success isn't
        // reported. Clearing the cookie alone would leave the token usable by anyone who still
        // holds a copy.
        deps.identity.revoke(tokenOf(context));
        clearSessionCookie(context, deps);
        return ok(context, { revoked: true });
      },
    ),
  ];
}

/**
 * Names its fields one by one, so whatever else a `Person` record holds, now or later, stays out
 * of the answer until it is added here.
 */
export function personView({ id, email, name }: Person): Pick<Person, "id" | "email" | "name"> {
  return { id, email, name };
}
