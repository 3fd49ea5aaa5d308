/*
 * Assembles the reports port of one brand. It gathers the brand's workstation, organization and
 * report store into one scope, and the reading, drafting and summary operations all receive that
 * same scope.
 */
import type { ReportsPort } from "@plenvaro/api";
import type { Brand } from "../assembly/brand.ts";
import { organizations } from "../organizations/feature.ts";
import type { Org } from "../organizations/org.ts";
import { workstation } from "../workstation/feature.ts";
import type { Workstation } from "../workstation/workstation.ts";
import { draftingOperations } from "./drafting.ts";
import { REPORTS_FILE } from "./migrations.ts";
import { readingOperations } from "./reading.ts";
import { createReportStore, type ReportStore } from "./report-store.ts";
import { teamSummary } from "./team-summary.ts";

/** What the operations on one brand's reports work with. */
export interface ReportScope {
  brand: Brand;
  desk: Workstation;
  org: Org;
  store: ReportStore;
}

export async function createReports(brand: Brand): Promise<ReportsPort> {
  // The fields are evaluated in order, so the store is opened only once both features are there.
  const scope: ReportScope = {
    brand,
    desk: await brand.use(workstation),
    org: await brand.use(organizations),
    store: createReportStore(brand.openStore(REPORTS_FILE), brand.clock),
  };
  // Drafting is spread after reading and would win if both had an operation of the same name.
  return {
    ...readingOperations(scope),
    ...draftingOperations(scope),
    teamSummary: (actor) => teamSummary(scope, actor),
  };
}
