import type { Work } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import type { OrgChart } from "../organizations/chart/org-chart.ts";
import type { WorkSlots } from "./slots.ts";

/** What the ports over one brand's work are made of. `Work` asks for nobody's rights; the ports do. */
export interface DeskContext {
  brand: Brand;
  work: Work;
  chart: OrgChart;
  slots: WorkSlots;
}
