import type { Route } from "@plenvaro/api";
import { KNOWLEDGE_MIGRATIONS } from "@plenvaro/knowledge/migrations";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { organizations } from "../organizations/feature.ts";
import { AUTO_MEMORY_FILE, KNOWLEDGE_FILE, MEMORY_LAYERS_FILE } from "./files.ts";
import type { Memory } from "./memory.ts";

/** What a brand's agents, and each person's assistant, were taught and keep from one run to the next. */
export const memory: Feature<Memory, undefined> = defineFeature({
  name: "memory",
  files: {
    [KNOWLEDGE_FILE]: { of: "shared", migrations: KNOWLEDGE_MIGRATIONS },
    [MEMORY_LAYERS_FILE]: { of: "shared" },
    [AUTO_MEMORY_FILE]: { of: "shared" },
  },
  start(server): undefined {
    server.shared(organizations).reshape.copyTemplateMemory = async (workspace_id, move) =>
      (await server.brands.forWorkspace(workspace_id).use(memory)).copyTemplateMemory(move);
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
