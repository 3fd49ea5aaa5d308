import { getPath } from "hono/utils/url";
import type { RouteDeclaration } from "./route.ts";

interface Row {
  method: string;
  path: string;
  pattern: RegExp;
  /** Why a remote assistant may not make the request. */
  reason: string | undefined;
}

/** Refused whatever a route says about itself, and also where no route is declared. */
const BLOCKED: readonly Row[] = [
  rowOf("GET", "/v1/auth/session", "login"),
  rowOf("DELETE", "/v1/auth/session", "login"),
  rowOf("POST", "/v1/auth/:step", "login"),
  rowOf("PUT", "/v1/halt", "halt"),
];

/** Every other public route is a way to sign in. */
const PUBLIC_ALLOWED: readonly Row[] = [rowOf("GET", "/v1/health"), rowOf("GET", "/v1/ws")];

const rowsByTable = new WeakMap<readonly RouteDeclaration[], Row[]>();

/** Why only a person at the workstation may call the route; nothing when a remote assistant may too. */
export function remoteAssistRuleOf(declaration: RouteDeclaration): string | undefined {
  const { path, humanOnly, authz, auth } = declaration;
  const method = declaration.method.toUpperCase();
  if (humanOnly !== undefined) return humanOnly;
  const blocked = BLOCKED.find((row) => row.method === method && row.path === path);
  if (blocked) return blocked.reason;
  if (authz?.op === "approve") return "decide";
  return auth === "public" && !findRow(PUBLIC_ALLOWED, method, path) ? "login" : undefined;
}

/** The same for a request. The declarations are those of `collectRoutes`, in its order. */
export function remoteAssistVerdict(
  method: string,
  path: string,
  declarations: readonly RouteDeclaration[],
): string | undefined {
  const routedMethod = method.toUpperCase() === "HEAD" ? "GET" : method.toUpperCase();
  // As the router reads it, or an escaped letter or a ".." would lead to a route past its rule.
  const routedPath = getPath(new Request(`http://localhost/${path.replace(/^\//, "")}`));
  return (findRow(rowsOf(declarations), routedMethod, routedPath) ?? findRow(BLOCKED, routedMethod, routedPath))
    ?.reason;
}

function rowsOf(declarations: readonly RouteDeclaration[]): Row[] {
  let rows = rowsByTable.get(declarations);
  if (!rows) {
    rows = declarations.map((each) => rowOf(each.method.toUpperCase(), each.path, remoteAssistRuleOf(each)));
    rowsByTable.set(declarations, rows);
  }
  return rows;
}

function findRow(rows: readonly Row[], method: string, path: string): Row | undefined {
  return rows.find((row) => row.method === method && row.pattern.test(path));
}

function rowOf(method: string, path: string, reason?: string): Row {
  const segments = path.split("/").map((segment) => (segment.startsWith(":") ? "[^/]+" : RegExp.escape(segment)));
  return { method, path, pattern: new RegExp(`^${segments.join("/")}$`), reason };
}
