/*
 * Registers the product help with the server: its routes, a search tool with the definition that
 * agents see, and a job every six hours. The state shared by the server starts empty, the first
 * brand to be installed opens the library in it, and later brands reuse that one. Each brand wraps
 * it in its own help object, through which the routes, the tool and the job work.
 */
import type { Route } from "@plenvaro/api";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import { baseRoleId } from "@plenvaro/contracts/team";
import { MEMBER_ROLE_ID, OWNER_ROLE_ID } from "@plenvaro/roles";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { problemWithAddress } from "../settings.ts";
import type { BrandHelp } from "./brand-help.ts";
import type { HelpLibrary } from "./library.ts";

export const SEARCH_PLENVARO_HELP_TOOL = "search_plenvaro_help";
const CACHE_DIRECTORY = "help-cache/";

/** Answers about the product itself, for people and for their agents. All brands share one library. */
export const help: Feature<BrandHelp, { library?: HelpLibrary }> = defineFeature<BrandHelp, { library?: HelpLibrary }>({
  name: "help",
  files: { [CACHE_DIRECTORY]: { of: "machine" } },
  problemWithSettings: (env) => problemWithAddress(env, "PLENVARO_HELP_SITE_URL"),
  start: () => ({}),
  async install(brand): Promise<BrandHelp> {
    // The implementation is loaded at the first install, since the imports of it above are types
    // only.
    const { createBrandHelp, openHelpLibrary } = await import("./brand-help.ts");
    const shared = brand.server.shared(help);
    // No await stands between the check and the assignment, so two brands that install at the same
    // time can't open a library each. With two, they would no longer share a running fetch.
    return createBrandHelp(brand, (shared.library ??= openHelpLibrary(brand.server, CACHE_DIRECTORY)));
  },
  paths: ["/v1/help"],
  routes: async (helpOf): Promise<Route[]> => (await import("@plenvaro/api/routes/content/help")).helpRoutes(helpOf),
  tools: { [SEARCH_PLENVARO_HELP_TOOL]: async (module, call) => module.searchTool(call) },
  offers: {
    [SEARCH_PLENVARO_HELP_TOOL]: {
      definition: {
        description:
          "查 Plenvaro 自己的教程、笔记和更新日志。有人问这个软件怎么用、能不能做某件事时先查，只说查到的。只读。",
        input_schema: {
          type: "object",
          properties: {
            query: { type: "string", description: "几个关键词" },
            kind: { type: "string", enum: ["guide", "note", "changelog"], description: "不写就是都查" },
          },
          required: ["query"],
        },
      },
      // Those that colleagues talk to. An agent that answers customers has no questions about the product.
      isFor: ({ id }) => [OWNER_ROLE_ID, MEMBER_ROLE_ID].includes(baseRoleId(id)),
    },
  },
  jobs: {
    "help-refresh": {
      everyMs: 6 * HOUR_MS,
      title: "更新帮助，看看有没有和岗位有关的新打法",
      // Without a site address there is nothing to fetch. The routes and the tool don't depend on
      // this and answer from the shipped guides.
      isServed: ({ env }) => Boolean(env.PLENVARO_HELP_SITE_URL),
      run: (module, signal) => module.keepUp(signal),
    },
  },
});
