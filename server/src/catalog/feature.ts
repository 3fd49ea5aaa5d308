import type { Route } from "@plenvaro/api";
import { CATALOG_FILE, CATALOG_MIGRATIONS } from "@plenvaro/catalog/migrations";
import type { CatalogEntry } from "@plenvaro/catalog/standing";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { cards } from "../cards/feature.ts";
import { schedule } from "../schedule/feature.ts";
import { secretary } from "../secretary/feature.ts";
import { work } from "../work/feature.ts";
import { workstation } from "../workstation/feature.ts";
import type { CatalogModule } from "./catalog-module.ts";
import { applyingPromotions } from "./promotion.ts";

/** What later features add to the catalogue, in their `start`: `server.shared(catalog).sources.push(…)`. */
export interface CatalogSlots {
  readonly sources: ((brand: Brand) => Promise<CatalogEntry[]>)[];
}

/** The standing things of a brand, such as schedules, workflows and rules, so that nobody makes one of them twice. */
export const catalog: Feature<CatalogModule, CatalogSlots> = defineFeature<CatalogModule, CatalogSlots>({
  name: "catalog",
  files: { [CATALOG_FILE]: { of: "brand", migrations: CATALOG_MIGRATIONS } },
  start(server): CatalogSlots {
    const catalogOf = (brand: Brand) => brand.use(catalog);
    server.shared(schedule).catalog = catalogOf;
    server.shared(workstation).catalog = catalogOf;
    server.shared(secretary).existingTools = async (brand, person_id, text) =>
      (await catalogOf(brand)).existingTools(person_id, text);
    server.shared(work).duplicates = async (brand, { person_id }) => (await catalogOf(brand)).doubledWork(person_id);
    server.shared(cards).wrapBus((bus) => applyingPromotions(bus, (id) => catalogOf(server.brands.forWorkspace(id))));
    return { sources: [] };
  },
  async install(brand): Promise<CatalogModule> {
    const { createCatalogModule } = await import("./catalog-module.ts");
    return createCatalogModule(brand, brand.server.shared(catalog));
  },
  paths: ["/v1/catalog"],
  routes: async (catalogOf): Promise<Route[]> =>
    (await import("@plenvaro/api/routes/catalog")).catalogRoutes(catalogOf),
  // For a decision in a batch, and one that a crash cut off.
  listeners: { "approval.decided": (module, { subject }) => subject && module.applyPromotion(subject.id) },
});
