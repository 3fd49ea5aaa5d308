import { parseSubprotocols, SESSION_COOKIE } from "@plenvaro/api";
import type { Brand } from "../assembly/brand.ts";
import { type Admission, headersNamed, refusal, routedPathOf, type Visit } from "../cloud-channel/index.ts";
import { apiPublicTest, classifyDoorRequest, credentialOf } from "./door-rules.ts";

const PASSED_HEADERS = [
  "accept",
  "accept-language",
  "authorization",
  "content-type",
  "cookie",
  "idempotency-key",
  "last-event-id",
  "sec-websocket-protocol",
  "x-assignment",
  "x-workspace",
];

/** Decides on a visit that came through the brand's tunnel, whose public address is `publicUrl`. */
export async function admitThroughDoor(brand: Brand, publicUrl: URL, visit: Visit): Promise<Admission> {
  const { server } = brand;
  const kind = classifyDoorRequest(visit.method, visit.path, apiPublicTest(await server.routeDeclarations()));
  if (kind === "blocked") return refusal("forbidden", "这个地址不能从团队通道访问");
  if (kind === "bootstrap") {
    // Never the server's own, which in local mode names the owner.
    return Response.json(
      { login: "shared", demo: server.mode === "demo" },
      { headers: { "cache-control": "no-store" } },
    );
  }
  if (kind === "member" && !isMemberVisit(brand, visit)) return refusal("unauthenticated", "请先登录这个品牌");

  const { origin } = visit.headers;
  return {
    headers: {
      ...headersNamed(visit.headers, PASSED_HEADERS),
      // A page at the tunnel's address is one of the server's own. No other is, whatever it calls itself.
      ...(origin !== undefined && { origin: origin === publicUrl.origin ? server.localUrl() : "null" }),
    },
    answer: (response) => (publicUrl.protocol === "https:" ? withSecureCookies(response) : response),
  };
}

/** One brand's tunnel opens no other brand, and is for people: not for the token of an agent's run. */
function isMemberVisit({ id, server: { identity } }: Brand, { method, path, headers }: Visit): boolean {
  const routedPath = routedPathOf(path);
  // The credential that is judged has to be the one that the server will use.
  const credential =
    routedPath === "/v1/ws"
      ? (parseSubprotocols(headers["sec-websocket-protocol"]).token ??
        credentialOf(headersNamed(headers, ["cookie"]), SESSION_COOKIE))
      : credentialOf(headers, SESSION_COOKIE);
  const principal = credential === undefined ? undefined : identity.authenticate(credential);
  if (principal?.kind !== "session" && principal?.kind !== "api_key") return false;
  if (principal.workspace_id === id) return true;
  // A login link leads to a person's first brand, from where they have to get to this one.
  return (
    method === "POST" && isSwitchTo(id, routedPath) && identity.activeMembership(id, principal.person_id) !== undefined
  );
}

function isSwitchTo(workspace_id: string, routedPath: string): boolean {
  return routedPath.startsWith("/v1/organizations/") && routedPath.endsWith(`/brands/${workspace_id}/switch`);
}

function withSecureCookies(response: Response): Response {
  const headers = [...response.headers].map(([name, value]): [string, string] => [
    name,
    name === "set-cookie" ? `${value}; Secure` : value,
  ]);
  return new Response(response.body, { status: response.status, headers });
}
