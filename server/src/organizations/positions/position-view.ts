/*
 * Turns a position into the view that callers get. Names and duties come from the row, while the
 * chart adds role names, supervisor and holders.
 */
import type { PositionView } from "@plenvaro/api";
import type { OrgChart } from "../chart/org-chart.ts";
import type { Position } from "../chart/position.ts";

/**
 * A duty whose role the chart doesn't know shows the role's id as its name.
 */
export function positionViewOf(chart: OrgChart, position: Position): PositionView {
  const { id, name, source, icon, from_template } = position;
  const supervisor = chart.supervisorOf(id);
  return {
    id,
    name: name.zh,
    name_en: name.en,
    source,
    ...(icon && { icon }),
    ...(from_template && { from_template }),
    roles: position.roles.map((duty) => ({
      role_id: duty.role,
      name: chart.roleOf(duty.role)?.name.zh ?? duty.role,
      default: duty.default === true,
    })),
    ...(supervisor && { supervisor: { person_id: supervisor, name: chart.personName(supervisor) } }),
    holders: chart.holdersOf(position),
  };
}
