import { textOf } from "../text/lenient.ts";
import { baseRoleId } from "./base-role-id.ts";

/** One kind of design work. */
export interface DesignDuty {
  id: string;
  name: string;
  /** The base role that does it. */
  role_id: string;
  /** The roles whose requests go to it. */
  request_sources: readonly string[];
}

/** A design role adds its row. */
export const DESIGN_DUTIES: readonly DesignDuty[] = [
  {
    id: "dtc",
    name: "独立站设计",
    role_id: "design.dtc",
    request_sources: ["dtc.store", "dtc.seo", "site.shopify-build", "site.shopify-theme"],
  },
];

export const DESIGN_ROLE_IDS: readonly string[] = DESIGN_DUTIES.map(({ role_id }) => role_id);

export function designDutySpec(id: string): DesignDuty | undefined {
  return DESIGN_DUTIES.find((duty) => duty.id === id);
}

/** The duty that a role holds, in whichever copy or major version. */
export function designDutyOfRole(role_id: string): DesignDuty | undefined {
  const base = baseRoleId(textOf(role_id));
  return DESIGN_DUTIES.find((duty) => duty.role_id === base);
}

/** The duty that takes the requests of exactly this role id. */
export function designDutyForSource(role_id: string): DesignDuty | undefined {
  return DESIGN_DUTIES.find((duty) => duty.request_sources.includes(role_id));
}
