import { readCookie, type RouteDeclaration } from "@plenvaro/api";
import { isApiPath, isEvasivePath, routedPathOf } from "../cloud-channel/index.ts";

export type DoorKind = "public" | "bootstrap" | "member" | "blocked";
export type RouteTest = (method: string, routedPath: string) => boolean;

/**
 * What a stranger may call through the tunnel. Each needs a secret that was handed to them. The ways in that rest on
 * the session key or the setup code are for this computer, and stay closed.
 */
const DOOR_PUBLIC_PATTERNS: readonly [method: string, path: RegExp][] = [
  ["POST", /^\/v1\/auth\/verify$/],
  ["POST", /^\/v1\/invitations\/accept$/],
  ["POST", /^\/v1\/memberships\/requests(?:\/[^/]+\/(?:claim|supersede))?$/],
];

const NON_PAGE_PREFIXES = ["/openapi.json", "/oauth/", "/im/", "/hooks/", "/internal/"];

export function classifyDoorRequest(sentMethod: string, sentPath: string, isApiPublic: RouteTest): DoorKind {
  const method = sentMethod.toUpperCase() === "HEAD" ? "GET" : sentMethod.toUpperCase();
  if (isEvasivePath(sentPath)) return "blocked";
  const path = routedPathOf(sentPath);
  if (path === "/app/bootstrap.json") return method === "GET" ? "bootstrap" : "blocked";
  if (isApiPath(path)) {
    if (DOOR_PUBLIC_PATTERNS.some(([allowed, pattern]) => allowed === method && pattern.test(path))) return "public";
    return isApiPublic(method, path) ? "blocked" : "member";
  }
  return method === "GET" && !NON_PAGE_PREFIXES.some((prefix) => path.startsWith(prefix)) ? "public" : "blocked";
}

/** The routes that need no login here. The event stream isn't one: it only checks its caller by itself. */
export function apiPublicTest(declarations: readonly RouteDeclaration[]): RouteTest {
  const open = declarations.filter(({ auth, path }) => auth === "public" && path !== "/v1/ws");
  return (method, routedPath) => {
    const segments = routedPath.split("/");
    const fits = (declared: string[]) =>
      declared.length === segments.length && declared.every((part, i) => part.startsWith(":") || part === segments[i]);
    return open.some((route) => route.method.toUpperCase() === method && fits(route.path.split("/")));
  };
}

export function credentialOf(headers: Record<string, string>, cookieName: string): string | undefined {
  const authorization = headers.authorization?.trim();
  const credential = authorization
    ? authorization.replace(/^Bearer /, "").trim()
    : readCookie(headers.cookie, cookieName);
  return credential || undefined;
}
