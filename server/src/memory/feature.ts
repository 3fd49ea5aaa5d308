import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { organizations } from "../organizations/feature.ts";
import { AUTO_MEMORY_SHARE, MEMORY_LAYERS_SHARE } from "./brand-shares.ts";
import { people } from "../organizations/people/feature.ts";
import { AUTO_MEMORY_FILE, MEMORY_LAYERS_FILE } from "./files.ts";
import type { Memory } from "./memory.ts";

/** What a brand's agents, and each person's assistant, were taught and keep from one run to the next. */
export const memory: Feature<Memory, undefined> = defineFeature({
  name: "memory",
  files: {
    [MEMORY_LAYERS_FILE]: { of: "shared", brandShare: MEMORY_LAYERS_SHARE },
    [AUTO_MEMORY_FILE]: { of: "shared", brandShare: AUTO_MEMORY_SHARE },
  },
  start(server): undefined {
    const memoryOf = (workspace_id: string): Promise<Memory> => server.brands.forWorkspace(workspace_id).use(memory);
    server.shared(organizations).reshape.copyTemplateMemory = async (workspace_id, move) =>
      (await memoryOf(workspace_id)).copyTemplateMemory(move);
    server.shared(people).memory = {
      sort: async (leaving) => (await memoryOf(leaving.workspace_id)).leavers.sort(leaving),
      migrate: async (leaving, ids) => (await memoryOf(leaving.workspace_id)).leavers.migrate(leaving, ids),
      erase: async (leaving, ids) => (await memoryOf(leaving.workspace_id)).leavers.erase(leaving, ids),
    };
  },
  async install(brand) {
    const { createMemory } = await import("./memory.ts");
    return createMemory(brand);
  },
  runs: {
    sections: ({ runs }, run) => runs.sectionsFor(run),
    shownText: ({ runs }, text) => runs.withoutTags(text),
    afterRun: ({ runs }, end) => runs.afterRun(end),
  },
  paths: ["/v1/memory", "/v1/settings/auto-memory"],
  async routes(moduleOf): Promise<Route[]> {
    const { memoryRoutes } = await import("@plenvaro/api/routes/memory/memory");
    const { autoMemoryRoutes } = await import("@plenvaro/api/routes/memory/auto-memory");
    return [
      ...memoryRoutes(async (actor) => (await moduleOf(actor)).desk),
      ...autoMemoryRoutes(async (actor) => (await moduleOf(actor)).settings),
    ];
  },
});
