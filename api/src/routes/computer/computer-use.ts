/*
 * Lets the server's owner manage whether agents may operate the computer, and the driver that this
 * needs. Each request opens the port anew and makes one call on it, so no settings or approvals
 * are held between requests here. Changing the settings and installing both answer with the full
 * view, which saves the client a second read. The running approval can also be read and ended on
 * its own, apart from the settings.
 */
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { forServerOwner } from "../upkeep/server-owner-routes.ts";

export interface ComputerUseSettings {
  enabled: boolean;
  /** The roles whose runs may ask for the computer. */
  roles: string[];
  /** How long an approval lasts. */
  minutes: number;
}

/**
 * `pinned_version` and `platform_key` are required keys that may be undefined: whoever builds the
 * view has to name them even when there is no value, while `path` and `detail` may be left out.
 */
export interface DriverView {
  installed: boolean;
  path?: string;
  pinned_version: string | undefined;
  platform_key: string | undefined;
  /** Why it can't be installed. */
  detail?: string;
}

/**
 * Adds the current state to the stored settings. `enabled` is the owner's choice and `allowed` a
 * separate answer, so a client must not take one for the other.
 */
export interface ComputerUseView extends ComputerUseSettings {
  allowed: boolean;
  blocked_reason?: string;
  platform: string;
  driver: DriverView;
  /** While an agent may operate the computer. */
  active: { until: string } | undefined;
}

export interface PermissionRow {
  name: string;
  ok: boolean;
  detail: string;
  fix?: string;
}

/**
 * `ran` is kept apart from `ok`, so that a check that couldn't be made can be told from one that
 * was made and failed.
 */
export interface SelfCheckResult {
  ran: boolean;
  ok: boolean;
  checks: PermissionRow[];
  raw?: string;
  detail?: string;
}

/**
 * A partial change: {"minutes": 30} parses to an object with `minutes` alone. A missing `roles`
 * therefore differs from an empty list, and the port's `set` has to keep the two apart.
 */
const SettingsBody = z.object({
  enabled: z.boolean().optional(),
  roles: z.array(z.string().max(200)).max(200).optional(),
  minutes: z.number().optional(),
});

export interface ComputerUsePort {
  view(): ComputerUseView;
  set(change: z.output<typeof SettingsBody>): Promise<ComputerUseView>;
  install(): Promise<ComputerUseView>;
  check(): Promise<SelfCheckResult>;
  /**
   * Typed from the view, so the two can't drift apart. The route wraps the value in an object;
   * when it is undefined, JSON leaves the key out and the client gets {}.
   */
  active(): ComputerUseView["active"];
  stop(): Promise<{ stopped: number }>;
}

/**
 * Spread first in each route, so a route's own `returns` written after it wins, as with
 * "SelfCheckResult". Spread last, it would overwrite that text.
 */
const shared = { tag: "settings", returns: "ComputerUseView", humanOnly: "电脑操控只有主人自己能管" };

export function computerUseRoutes(open: () => Promise<ComputerUsePort>): Route[] {
  return [
    forServerOwner(
      {
        ...shared,
        method: "get",
        path: "/v1/computer-use",
        operationId: "getComputerUse",
        summary: "电脑操控的设置和驱动",
      },
      async () => (await open()).view(),
    ),
    forServerOwner(
      {
        ...shared,
        method: "put",
        path: "/v1/computer-use",
        operationId: "setComputerUse",
        summary: "开关电脑操控，选职责和时长",
        body: SettingsBody,
      },
      async (context) => (await open()).set(await body(context, SettingsBody)),
    ),
    forServerOwner(
      {
        ...shared,
        method: "post",
        path: "/v1/computer-use/install",
        operationId: "installComputerUseDriver",
        summary: "下载并装上钉住版本的驱动",
      },
      async () => (await open()).install(),
    ),
    forServerOwner(
      {
        ...shared,
        method: "post",
        path: "/v1/computer-use/check",
        operationId: "checkComputerUseDriver",
        summary: "让驱动自检系统权限",
        returns: "SelfCheckResult",
      },
      async () => (await open()).check(),
    ),
    forServerOwner(
      {
        ...shared,
        method: "get",
        path: "/v1/computer-use/active",
        operationId: "getActiveComputerUse",
        summary: "AI 现在能不能操作电脑，到什么时候",
        returns: "{ active?: { until: string } }",
      },
      async () => ({ active: (await open()).active() }),
    ),
    forServerOwner(
      {
        ...shared,
        method: "post",
        path: "/v1/computer-use/stop",
        operationId: "stopComputerUse",
        summary: "马上停下所有电脑操控",
        returns: "{ stopped: number }",
      },
      async () => (await open()).stop(),
    ),
  ];
}
