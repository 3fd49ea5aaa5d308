/*
 * Registers knowledge imports with the server, and passes routes, tools, an hourly recheck and
 * decided approvals on to the module built for the brand. The import code and its routes are
 * loaded by `import()` inside `install` and `routes`, so declaring the feature doesn't load them
 * yet.
 */
import type { Route } from "@plenvaro/api";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { BrandImports } from "./brand-imports.ts";
import type { ImportSlots } from "./import-context.ts";
import { TOOL_OFFERS } from "./tool-offers.ts";

/** How sheets, documents, pages and packs become a brand's knowledge, and how it follows them when they change. */
export const knowledgeImports: Feature<BrandImports, ImportSlots> = defineFeature({
  name: "knowledge-imports",
  // Starts empty: other features put their functions in, and `install` gets the slots back through
  // `shared`.
  start: (): ImportSlots => ({}),
  async install(brand): Promise<BrandImports> {
    const { createBrandImports } = await import("./brand-imports.ts");
    return createBrandImports(brand, brand.server.shared(knowledgeImports));
  },
  paths: [
    "/v1/knowledge/uploads",
    "/v1/knowledge/packs",
    "/v1/knowledge/imports",
    "/v1/knowledge/rechecks",
    "/v1/knowledge/tidy",
  ],
  async routes(moduleOf): Promise<Route[]> {
    const { importRoutes } = await import("@plenvaro/api/routes/knowledge/imports");
    // The desk is looked up for the actor of the call, since it belongs to a brand's module and
    // not to the server.
    return importRoutes(async (actor) => (await moduleOf(actor)).desk);
  },
  tools: {
    import_knowledge_source: ({ tools }, call) => tools.importSource(call),
    tidy_knowledge: ({ tools }, call) => tools.tidy(call),
    propose_knowledge_toggle: ({ tools }, call) => tools.proposeToggle(call),
  },
  offers: TOOL_OFFERS,
  jobs: {
    "knowledge-rechecks": {
      everyMs: HOUR_MS,
      title: "看看导入过的网页变了没有",
      run: ({ rechecks }, signal) => rechecks.checkDue(signal),
    },
  },
  listeners: { "approval.decided": (module, { subject }) => subject && module.followDecision(subject.id) },
});
