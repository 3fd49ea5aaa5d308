import type { StoreRangeRow } from "@plenvaro/catalog";
import type { Server } from "../../assembly/server.ts";
import { ORG_FILE, orgStoreOf, type OrgStore } from "./org-store.ts";
import { createOrgChart, type OrgChart } from "./org-chart.ts";
import { reconcile } from "./reconcile.ts";

/** What follows a packaged position to its fork. Later features fill these in; each gives how many it took along. */
export interface ReshapeSlots {
  retargetMatters?(workspace_id: string, move: { from: string; to: string }): Promise<number>;
  moveSkillLayers?(workspace_id: string, move: { from: string; to: string }): Promise<number>;
  copyTemplateMemory?(workspace_id: string, move: { from: string; to: string }): Promise<number>;
}

/** The positions of all brands. */
export interface Charts {
  /** For card routing, memory and whatever else can't wait for an install. */
  chartOf(workspace_id: string): OrgChart;
  /** For the brand's own organisation port. */
  orgStoreOf(workspace_id: string): OrgStore;
  readonly reshape: ReshapeSlots;
  /** A later feature fills in the shops that people have brought along, which nothing may use yet. */
  readonly rangeSources: { joinedStores?(workspace_id: string): StoreRangeRow[] };
}

export function createCharts(server: Pick<Server, "identity" | "roles" | "openStore">): Charts {
  const file = server.openStore(ORG_FILE);
  const opened = new Map<string, { chart: OrgChart; store: OrgStore }>();

  function open(workspace_id: string) {
    const known = opened.get(workspace_id);
    if (known) return known;
    server.identity.requireWorkspace(workspace_id);
    const store = orgStoreOf(file, workspace_id);
    reconcile(store, server.roles);
    const brand = { store, chart: createOrgChart({ server, workspace_id, store }) };
    opened.set(workspace_id, brand);
    return brand;
  }

  return {
    chartOf: (workspace_id) => open(workspace_id).chart,
    orgStoreOf: (workspace_id) => open(workspace_id).store,
    reshape: {},
    rangeSources: {},
  };
}
