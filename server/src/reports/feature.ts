import type { ReportsPort, Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { REPORTS_FILE, REPORTS_MIGRATIONS } from "./migrations.ts";

/** The reports of a person's positions, those that they ask for and pin, and the owner's summary of the whole team. */
export const reports: Feature<ReportsPort> = defineFeature<ReportsPort>({
  name: "reports",
  files: { [REPORTS_FILE]: { of: "brand", migrations: REPORTS_MIGRATIONS } },
  install: async (brand) => (await import("./reports.ts")).createReports(brand),
  paths: ["/v1/reports", "/v1/summary"],
  async routes(portOf): Promise<Route[]> {
    const { reportRoutes } = await import("@plenvaro/api/routes/reports/reports");
    return reportRoutes(portOf);
  },
});
