import type { Work } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import type { OrgChart } from "../organizations/chart/org-chart.ts";
import type { WorkModule } from "../work/work-module.ts";

/** What the operations on one brand's positions share. */
export interface PositionsContext {
  brand: Brand;
  chart: OrgChart;
  work: Work;
  matters: Pick<WorkModule, "requireVisible" | "viewerOf">;
}
