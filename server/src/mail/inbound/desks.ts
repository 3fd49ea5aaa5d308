import { POSITION_OF_ROUTE } from "@plenvaro/channels/messages";
import { baseRoleId } from "@plenvaro/contracts/team";
import type { Assignment } from "@plenvaro/roles";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../../organizations/feature.ts";

/** The first live assignment of a role in the brand. One in the customer care position goes before any other. */
export function holderOfRole(brand: Brand, role_id: string): Assignment | undefined {
  const chart = brand.server.shared(organizations).chartOf(brand.id);
  const live = chart.memberIds().flatMap((person_id) => chart.activeAssignments(person_id));
  const holders = live.filter((assignment) => baseRoleId(assignment.role_id) === baseRoleId(role_id));
  const desk = chart.positionFor(POSITION_OF_ROUTE.support);
  return holders.find((assignment) => chart.positionOfAssignment(assignment)?.id === desk?.id) ?? holders[0];
}
