/*
 * Builds the routes for a brand's cloud standby copy and for its hosted relay. Each handler
 * resolves a port for the calling actor through `portOf`, calls one method on it and returns that
 * answer, so no state is kept between requests. Every route lists the brand-owner guard, and the
 * two that bring data home add the server-owner guard. Switching to the cloud is the one action
 * here that reads a request body.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { requireBrandOwner, requireServerOwner } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { cloudRoute } from "./cloud-route.ts";

/**
 * `seats` must be a whole number, so 1 and 10,000 pass while 0, 2.5 and 10,001 are refused.
 * `force` gets no default: when it is left out, the port sees it as undefined. The port's input
 * type is inferred from this schema, so a change here changes `switchToCloud` too.
 */
const SwitchBody = z.object({ seats: z.int().min(1).max(10_000), force: z.boolean().optional() });

/**
 * Shared by both views. `linked` is the discriminant: `reason` can be read only once `linked` is
 * known to be false.
 */
type NotLinked = { linked: false; reason: string };

/**
 * Both fields are required in the answer to `switchToCloud`, but `StandbyView` takes them as
 * `Partial`, so a linked view may lack either one.
 */
interface StandbyAddresses {
  remote_url: string;
  embed_snippet: string;
}

/** `cloud` and `seat_price` are as the cloud gave them. */
export type StandbyView = { remote: boolean } & (
  | NotLinked
  | ({ linked: true; cloud?: object; seat_price?: object } & Partial<StandbyAddresses>)
);

export interface BroughtHome {
  /** The package's path on the server. */
  out: string;
  bytes: number;
  /** What the person has to do now. */
  next: string;
}

/**
 * The route functions depend on this interface alone. The implementation is obtained anew through
 * `portOf` for each request, with the caller as its argument, which is why no method here takes an
 * actor.
 */
export interface StandbyPort {
  view(): Promise<StandbyView>;
  switchToCloud(
    input: z.infer<typeof SwitchBody>,
  ): Promise<StandbyAddresses & { status: string; period_end: string | undefined; bytes: number }>;
  bringHome(): Promise<BroughtHome & { stopped: boolean }>;
}

export type HostedView = NotLinked | { linked: true; state: string };

/**
 * The first three methods answer with the state after the call. The other two move data and answer
 * with its size, and `relayHostedBringHome` adds where the package lies.
 */
export interface HostedRelayPort {
  relayHosted(): Promise<HostedView>;
  relayHostedSubscribe(): Promise<HostedView>;
  relayHostedCancel(): Promise<HostedView>;
  relayHostedBringHome(): Promise<BroughtHome>;
  relayHostedSeed(): Promise<{ bytes: number }>;
}

const OWNER = [requireBrandOwner];
/** The answer names a path of this machine, and only the server's owner can import what lies there. */
const OWNER_OF_BOTH = [requireBrandOwner, requireServerOwner];
/**
 * Meant to be spread first in a declaration, so that later keys win. Cancelling relies on this: it
 * spreads `CHANGE` and then sets `method: "delete"`, and the other order would turn it back into a
 * post. `as const` keeps the type of `method` at the literal "post" instead of string.
 */
const CHANGE = { method: "post", humanOnly: "数据放在哪里只能由主人自己定" } as const;

export function standbyRoutes(portOf: (actor: Actor) => Promise<StandbyPort>): Route[] {
  return [
    cloudRoute(
      {
        method: "get",
        path: "/v1/standby",
        operationId: "getStandby",
        summary: "云上值守的状态和席位价格",
        returns: "StandbyView",
      },
      OWNER,
      async (caller) => (await portOf(caller)).view(),
    ),
    cloudRoute(
      {
        ...CHANGE,
        path: "/v1/standby/switch",
        operationId: "switchToStandby",
        summary: "把这个品牌的数据交给云上的值守副本",
        body: SwitchBody,
        returns: "{ status, period_end, remote_url, bytes, embed_snippet }",
      },
      OWNER,
      async (caller, context) => (await portOf(caller)).switchToCloud(await body(context, SwitchBody)),
    ),
    cloudRoute(
      {
        ...CHANGE,
        path: "/v1/standby/bring-home",
        operationId: "bringStandbyHome",
        summary: "把云上那一份取回备份目录，并停掉它",
        returns: "{ out, bytes, stopped, next }",
      },
      OWNER_OF_BOTH,
      async (caller) => (await portOf(caller)).bringHome(),
    ),
  ];
}

/**
 * Reading, subscribing and cancelling share one path and differ only by method: get, post and
 * delete.
 */
export function hostedRelayRoutes(portOf: (actor: Actor) => Promise<HostedRelayPort>): Route[] {
  const path = "/v1/hosted-relay";
  const returns = "HostedView";
  return [
    cloudRoute(
      { method: "get", path, operationId: "getHostedRelay", summary: "托管实例的状态", returns },
      OWNER,
      async (caller) => (await portOf(caller)).relayHosted(),
    ),
    cloudRoute(
      { ...CHANGE, path, operationId: "subscribeHostedRelay", summary: "开通托管", returns },
      OWNER,
      async (caller) => (await portOf(caller)).relayHostedSubscribe(),
    ),
    cloudRoute(
      { ...CHANGE, method: "delete", path, operationId: "cancelHostedRelay", summary: "停掉托管", returns },
      OWNER,
      async (caller) => (await portOf(caller)).relayHostedCancel(),
    ),
    cloudRoute(
      {
        ...CHANGE,
        path: `${path}/seed`,
        operationId: "seedHostedRelay",
        summary: "把这个品牌现在的数据推给托管实例",
        returns: "{ bytes }",
      },
      OWNER,
      async (caller) => (await portOf(caller)).relayHostedSeed(),
    ),
    cloudRoute(
      {
        ...CHANGE,
        path: `${path}/bring-home`,
        operationId: "bringHostedRelayHome",
        summary: "把托管实例的最新快照取回备份目录",
        returns: "{ out, bytes, next }",
      },
      OWNER_OF_BOTH,
      async (caller) => (await portOf(caller)).relayHostedBringHome(),
    ),
  ];
}
