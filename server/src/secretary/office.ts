import type { Brand } from "../assembly/brand.ts";
import type { OrgChart } from "../organizations/chart/org-chart.ts";
import type { WorkModule } from "../work/work-module.ts";

/** What the secretary of one brand works with. */
export interface Office extends Pick<WorkModule, "work" | "planning" | "viewerOf" | "actingUnder"> {
  brand: Brand;
  chart: OrgChart;
}
