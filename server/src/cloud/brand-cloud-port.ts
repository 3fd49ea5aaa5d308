/*
 * Builds one credits port for all brands of a server: creditsOf takes a workspace_id to its brand
 * and reaches the credits desk through the cloud feature. Setting the sources is overridden here,
 * because the brand's models desk has to be asked first.
 */
import { ApiError } from "@plenvaro/api";
import type { CreditsPort } from "@plenvaro/api/routes/cloud/credits";
import { scopedPort } from "../assembly/http/ports.ts";
import type { Server } from "../assembly/server.ts";
import { models } from "../models/feature.ts";
import { cloud } from "./feature.ts";

const FOLLOWS_COMPANY = "这个品牌的数据来源跟着公司的设置走。要单独设，先在模型设置里关掉「跟随公司」。";

/** The credits of every caller's brand. A brand that follows its company's settings can't set its sources itself. */
export function brandCloudPort(server: Server): CreditsPort {
  const creditsOf = async (workspace_id: string) =>
    (await server.brands.forWorkspace(workspace_id).use(cloud)).desks.credits;
  return scopedPort(creditsOf, () => server.startup.workspace_id, {
    async setCapabilitySources(...args: Parameters<CreditsPort["setCapabilitySources"]>) {
      const [{ workspace_id }] = args;
      const { desk } = await server.brands.forWorkspace(workspace_id).use(models);
      // Asked anew on each call and before the credits desk is reached, so a refused change writes
      // nothing.
      if (desk.sources().inherit_org) throw new ApiError("invalid_input", FOLLOWS_COMPANY);
      return (await creditsOf(workspace_id)).setCapabilitySources(...args);
    },
  });
}
