import type { Route } from "@plenvaro/api";
import type { LinkedSkills, MemoryDistiller } from "@plenvaro/knowledge";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { organizations } from "../organizations/feature.ts";
import { AUTO_MEMORY_SHARE, MEMORY_LAYERS_SHARE } from "./brand-shares.ts";
import { people } from "../organizations/people/feature.ts";
import { AUTO_MEMORY_FILE, MEMORY_LAYERS_FILE } from "./files.ts";
import type { Memory } from "./memory.ts";
import type { SaidInChat } from "./origin.ts";

export { MEMORY_LAYERS_FILE };

/** What later features add to memory, in their `start`. */
export interface MemorySlots {
  /** What people said to make message rules, which memory need not keep a second time. */
  ruleSentences?: (brand: Brand) => Promise<string[]>;
  /** Without it, an entry that mirrors a section of a skill changes alone. */
  linkedSkills?: (brand: Brand) => LinkedSkills;
  /** Without it, what doesn't fit into a full layer is not shortened but skipped. */
  distiller?: (brand: Brand) => MemoryDistiller;
  saidInChat?: (brand: Brand) => SaidInChat;
}

/** What a brand's agents, and each person's assistant, were taught and keep from one run to the next. */
export const memory: Feature<Memory, MemorySlots> = defineFeature({
  name: "memory",
  files: {
    [MEMORY_LAYERS_FILE]: { of: "shared", brandShare: MEMORY_LAYERS_SHARE },
    [AUTO_MEMORY_FILE]: { of: "shared", brandShare: AUTO_MEMORY_SHARE },
  },
  start(server): MemorySlots {
    const memoryOf = (workspace_id: string): Promise<Memory> => server.brands.forWorkspace(workspace_id).use(memory);
    server.shared(organizations).reshape.copyTemplateMemory = async (workspace_id, move) =>
      (await memoryOf(workspace_id)).copyTemplateMemory(move);
    server.shared(people).memory = {
      sort: async (leaving) => (await memoryOf(leaving.workspace_id)).leavers.sort(leaving),
      migrate: async (leaving, ids) => (await memoryOf(leaving.workspace_id)).leavers.migrate(leaving, ids),
      erase: async (leaving, ids) => (await memoryOf(leaving.workspace_id)).leavers.erase(leaving, ids),
    };
    return {};
  },
  async install(brand): Promise<Memory> {
    const { createMemory } = await import("./memory.ts");
    return createMemory(brand, brand.server.shared(memory));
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
