/*
 * Builds one brand's organisation port as a single flat object. One context, holding the brand,
 * its chart, its store and a way to log, goes to each group of operations, and what the groups
 * return is spread together with the chart's own methods. As they share that context, the groups
 * work on the same chart and store.
 */
import type { Brand } from "../assembly/brand.ts";
import { assignmentOperations, type AssignmentOperations } from "./assignments/assignment-operations.ts";
import { automationOperations, type AutomationOperations } from "./assignments/automation.ts";
import { grantOperations, type GrantOperations } from "./assignments/grant.ts";
import type { Charts } from "./chart/charts.ts";
import type { OrgChart } from "./chart/org-chart.ts";
import type { OrgContext } from "./org-context.ts";
import { positionOperations, type PositionOperations } from "./positions/position-operations.ts";
import { roleOperations, type RoleOperations } from "./positions/role-operations.ts";
import { orgObjectOperations, type OrgObjectOperations } from "./ranges/org-objects.ts";
import { productLineOperations, type ProductLineOperations } from "./ranges/product-lines.ts";
import { rangeGroupOperations, type RangeGroupOperations } from "./ranges/range-groups.ts";

/**
 * What `brand.use(organizations)` gives: one brand's positions, roles, assignments and ranges. It asks for no right:
 * whoever acts for a person checks theirs. A refused operation stores nothing and logs nothing.
 */
export interface Org
  extends
    OrgChart,
    PositionOperations,
    RoleOperations,
    GrantOperations,
    AssignmentOperations,
    AutomationOperations,
    RangeGroupOperations,
    ProductLineOperations,
    OrgObjectOperations,
    Pick<OrgContext, "emit"> {}

export function createOrg(brand: Brand, charts: Charts): Org {
  const context: OrgContext = {
    brand,
    chart: charts.chartOf(brand.id),
    store: charts.orgStoreOf(brand.id),
    reshape: charts.reshape,
    rangeSources: charts.rangeSources,
    // Whatever is logged this way names a person as its actor, never the system. `void` drops what
    // `append` returns, so the caller has nothing to wait for.
    emit: (by, type, payload) =>
      void brand.events.append({ type, actor: { kind: "person", id: by.person_id }, payload }),
  };
  // Later spreads win: a name that two groups share would silently go to the lower one, and could
  // replace a chart method too. Spreading copies own properties only, so a method on a class
  // prototype would be lost.
  return {
    ...context.chart,
    emit: context.emit,
    ...positionOperations(context),
    ...roleOperations(context),
    ...grantOperations(context),
    ...assignmentOperations(context),
    ...automationOperations(context),
    ...rangeGroupOperations(context),
    ...productLineOperations(context),
    ...orgObjectOperations(context),
  };
}
