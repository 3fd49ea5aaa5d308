/*
 * Controls the tunnel through which colleagues reach a brand, hands out and resolves the codes
 * that lead to its address, and tracks who has which item open. Each handler first resolves a port
 * for the caller. Opening, closing and creating codes list the owner guard; resolving a code and
 * reporting presence only refuse runtime tokens, so colleagues can use them. Presence is one call
 * that both reports and asks, which lets a client keep up by repeating it.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { refuseRuntimeToken, requireBrandOwner } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { cloudRoute } from "./cloud-route.ts";

/**
 * Surrounding spaces are removed before the length is measured: " AB12 " becomes "AB12" and passes
 * with 4 characters. Upper and lower case are left as typed.
 */
const CodeBody = z.object({ code: z.string().trim().min(4).max(32) });
/**
 * Nullable but not optional: `{ "item": null }` is valid and `{}` is refused, so having nothing
 * open must be said outright.
 */
const BeatBody = z.object({ item: z.string().min(1).max(200).nullable() });

/**
 * Both address keys must be present, though their values may be undefined. Don't read a missing
 * address as "off"; `state` tells that.
 */
export interface TeamLinkView {
  linked: boolean;
  state: "off" | "connecting" | "online";
  /** Where colleagues reach the brand through the cloud. */
  url: string | undefined;
  /** The same on the local network. */
  lan_url: string | undefined;
}

export interface Viewer {
  person_id: string;
  name: string;
}

export interface TeamLinkPort {
  view(): TeamLinkView;
  switchOn(): Promise<TeamLinkView>;
  switchOff(): Promise<TeamLinkView>;
  /** Also switches the tunnel on. */
  createCode(): Promise<{ code: string; expires_at: string; url: string }>;
  resolveCode(code: string): Promise<{ url: string }>;
  /**
   * Synchronous, so the beat has been handed over in full before the handler goes on to ask for
   * the viewers.
   */
  beat(person_id: string, item: string | null): void;
  viewers(except: string): { item: string; viewers: Viewer[] }[];
}

const path = "/v1/team-link";
const OWNER = [requireBrandOwner];
const humanOnly = "谁能从外面连进来只能由所有者自己定";

export function teamLinkRoutes(portOf: (actor: Actor) => Promise<TeamLinkPort>): Route[] {
  const returns = "TeamLinkView";
  return [
    cloudRoute(
      { method: "get", path, operationId: "getTeamLink", summary: "团队通道的状态和地址", returns },
      [],
      async (caller) => (await portOf(caller)).view(),
    ),
    cloudRoute(
      { method: "post", path, operationId: "openTeamLink", summary: "打开团队通道", humanOnly, returns },
      OWNER,
      async (caller) => (await portOf(caller)).switchOn(),
    ),
    cloudRoute(
      { method: "delete", path, operationId: "closeTeamLink", summary: "关掉团队通道", humanOnly, returns },
      OWNER,
      async (caller) => (await portOf(caller)).switchOff(),
    ),
    cloudRoute(
      {
        method: "post",
        path: `${path}/codes`,
        operationId: "createTeamCode",
        summary: "生成一个团队码，同事凭它找到这个品牌的地址",
        humanOnly,
        returns: "{ code, expires_at, url }",
      },
      OWNER,
      async (caller) => (await portOf(caller)).createCode(),
    ),
    cloudRoute(
      {
        method: "post",
        path: `${path}/codes/resolve`,
        operationId: "resolveTeamCode",
        summary: "查一个团队码对应的地址",
        body: CodeBody,
        returns: "{ url }",
      },
      [refuseRuntimeToken],
      async (caller, context) => (await portOf(caller)).resolveCode((await body(context, CodeBody)).code),
    ),
    cloudRoute(
      {
        method: "put",
        path: `${path}/presence`,
        operationId: "reportPresence",
        summary: "说一声我正开着哪一条，并得知同事们开着哪些",
        body: BeatBody,
        returns: "[{ item, viewers: [{ person_id, name }] }]",
      },
      [refuseRuntimeToken],
      async (caller, context) => {
        // Resolved once and used for both calls, so the list comes from the same port that took
        // the beat.
        const port = await portOf(caller);
        // The person comes from the authenticated caller and not from the body, so nobody can
        // report presence for someone else. The body is awaited before `beat` is called: if
        // reading it fails, no beat is recorded.
        port.beat(caller.person_id, (await body(context, BeatBody)).item);
        // Passes the caller's own id as the one to leave out, since the answer is about
        // colleagues.
        return port.viewers(caller.person_id);
      },
    ),
  ];
}
