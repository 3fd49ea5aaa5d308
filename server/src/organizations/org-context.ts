import type { Actor, JsonObject } from "@plenvaro/contracts";
import type { Brand } from "../assembly/brand.ts";
import type { Charts } from "./chart/charts.ts";
import type { OrgChart } from "./chart/org-chart.ts";
import type { OrgStore } from "./chart/org-store.ts";

/** The person in whose name a change is made and logged. */
export type Acting = Pick<Actor, "person_id">;

/** What the operations of one brand's organisation port share. */
export interface OrgContext extends Pick<Charts, "reshape" | "rangeSources"> {
  brand: Brand;
  chart: OrgChart;
  store: OrgStore;
  emit: (by: Acting, type: string, payload: JsonObject) => void;
}
