/*
 * Lets the server's owner list the reviewed plugins, ask for a change to one, and save a row of
 * plugin configuration. The routes go through forServerOwner, which checks the caller, resolves
 * the actor and wraps the result, so the handlers only parse input and pass it to the port. Asking
 * for a change doesn't carry it out: the port raises a card, and the view can show that change as
 * pending.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { forServerOwner } from "./server-owner-routes.ts";

const ChangeBody = z.object({ name: z.string(), action: z.enum(["install", "upgrade", "remove"]) });
/**
 * Any JSON value gets through as `config`, so its shape has to be judged behind the port. Here
 * only `row_id` is checked, for not being empty.
 */
const ConfigBody = z.object({ row_id: z.string().min(1), config: z.unknown() });

export type PluginAction = z.infer<typeof ChangeBody>["action"];

export interface OfficialPluginView {
  name: string;
  title: string;
  /** The reviewed one. */
  version: string;
  source: "shipped" | "npm";
  license: string;
  /** What it gives agents. */
  tools: string[];
  network: boolean;
  network_note?: string;
  installed_version?: string;
  /** Of a shipped plugin: what came with the harness. */
  available_version?: string;
  state: "unreviewed" | "available" | "installed" | "upgradable" | "pending";
  /** The change that waits for a decision. */
  pending?: { name: string; action: PluginAction; version: string; approval_item_id: string };
}

export interface OfficialPluginsView {
  plugins: OfficialPluginView[];
  blocked_reason?: string;
}

export interface OfficialPluginsPort {
  view(): Promise<OfficialPluginsView>;
  /** Raises the card on which the change is decided. */
  propose(actor: Actor, action: PluginAction, name: string): Promise<OfficialPluginsView>;
  /**
   * The result has an `ok` of its own, so a row that wasn't saved can be reported with a reason
   * instead of a thrown error. A client has to read it as well as the HTTP status.
   */
  saveConfig(
    actor: Actor,
    write: { row_id: string; config: unknown },
  ): Promise<{ ok: boolean; row_id: string; reason?: string; message?: string }>;
}

const path = "/v1/official-plugins";
/**
 * Leaves out `humanOnly`, because the list route is declared without it. The two routes that write
 * add it themselves.
 */
const shared = { tag: "settings" };
const humanOnly = "官方插件装在整台机器上，只有主人自己能管";

export function officialPluginRoutes(port: OfficialPluginsPort): Route[] {
  return [
    forServerOwner(
      {
        ...shared,
        method: "get",
        path,
        operationId: "listOfficialPlugins",
        summary: "审过的官方插件：装了没有、能不能升级",
        returns: "OfficialPluginsView",
      },
      () => port.view(),
    ),
    forServerOwner(
      {
        ...shared,
        humanOnly,
        method: "post",
        path: `${path}/changes`,
        operationId: "proposeOfficialPluginChange",
        summary: "出一张装、升级或移除插件的卡；批准之后才动",
        body: ChangeBody,
        returns: "OfficialPluginsView",
      },
      async (context, actor) => {
        const { action, name } = await body(context, ChangeBody);
        return port.propose(actor, action, name);
      },
    ),
    forServerOwner(
      {
        ...shared,
        humanOnly,
        method: "put",
        path: `${path}/config`,
        operationId: "saveOfficialPluginConfig",
        summary: "存一行插件配置；锁定的行存不进去",
        body: ConfigBody,
        returns: "{ ok, row_id, reason?, message? }",
      },
      async (context, actor) => port.saveConfig(actor, await body(context, ConfigBody)),
    ),
  ];
}
