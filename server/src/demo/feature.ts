import { baseRoleId } from "@plenvaro/contracts/team";
import { createStubRuntime, standInWebFetch, standInWebSearch } from "@plenvaro/stand-ins/runtime";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { connections } from "../connections/feature.ts";
import type { Connections } from "../connections/connections.ts";
import { knowledgeImports } from "../knowledge/imports/feature.ts";
import { SUPPORT_ROLE_ID } from "../mail/feature.ts";
import type { ToolOffer } from "../runs/run-part.ts";
import { supportBoundaries } from "../support/boundaries/feature.ts";
import type { SupportBoundaries } from "../support/boundaries/support-boundaries.ts";
import { demoRoutes } from "./routes.ts";
import type { DemoWorld } from "./world.ts";

interface DemoBrand {
  brand: Brand;
  connections: Connections;
  boundaries: SupportBoundaries;
}

/**
 * The keys are tool names and feed both `tools` and `offers` below, so a new entry here gets its
 * handler and its offer together. `runTool` has to know the name as well.
 */
const SHOP_READS = {
  list_orders: "查店铺的订单，可以按客户邮箱 email 找。只读。",
  get_order: "按 order_id 读一张订单。只读。",
  get_product: "按 product_id 读一件商品。只读。",
};

/** What only a demo adds to the features of the server: its agents, its web, its shop, and a look behind the scenes. */
export function demoFeature(world: DemoWorld): Feature<DemoBrand> {
  return defineFeature<DemoBrand>({
    name: "demo",
    start(server): undefined {
      server.shared(knowledgeImports).fetch = async (url) => {
        const { statusCode: status, body } = standInWebFetch(url);
        return new Response(body.content, { status, headers: { "content-type": "text/plain; charset=utf-8" } });
      };
    },
    install: async (brand) => ({
      brand,
      connections: await brand.use(connections),
      boundaries: await brand.use(supportBoundaries),
    }),
    paths: ["/v1/demo"],
    routes: (_moduleOf, server) => demoRoutes(server, world),
    runs: {
      // The stub gets functions rather than values, so it can ask for the answered boundaries and
      // the halt at the time it needs them, not as they were when the runtime was made.
      agentRuntime: ({ brand, boundaries }, operations) =>
        createStubRuntime({
          operations,
          clock: brand.clock,
          answeredBoundaries: () => boundaries.answered(),
          // A role that the server doesn't know is shown by its id.
          roleNameOf: (role_id) => brand.server.roles.roles.get(role_id)?.name.zh ?? role_id,
          halted: () => brand.halt.isHalted("model"),
        }),
      webSearch: () => async (query) => {
        const { sources, truncated } = standInWebSearch(query);
        return { sources: sources.map((source) => ({ ...source })), truncated };
      },
    },
    tools: {
      ...Object.fromEntries(
        Object.keys(SHOP_READS).map((name) => [name, (module: DemoBrand, call) => module.connections.runTool(call)]),
      ),
      // The input comes from an agent's call and isn't typed, so a missing or non-text url becomes
      // an error result instead of an exception.
      web_fetch: async (_module, { input: { url } }) =>
        typeof url === "string"
          ? { status: "ok", data: standInWebFetch(url) }
          : { status: "error", reason: "invalid_input：要给 url。" },
    },
    offers: {
      ...Object.fromEntries(Object.entries(SHOP_READS).map(([name, description]) => [name, shopRead(description)])),
      web_fetch: { isFor: ({ web_tools }) => web_tools.includes("web_fetch") },
    },
  });
}

function shopRead(description: string): ToolOffer {
  return {
    // Compares the base id, so roles derived from the support role are offered the shop reads too.
    isFor: ({ id }) => baseRoleId(id) === SUPPORT_ROLE_ID,
    definition: { description, input_schema: { type: "object", properties: {} } },
  };
}
