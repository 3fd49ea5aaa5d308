import { ApiError, type LayerName } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { canReadMemory, type MemoryLayer, type MemoryPosition, type MemoryTier } from "@plenvaro/knowledge";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import type { Brand } from "../assembly/brand.ts";
import type { OrgChart } from "../organizations/chart/org-chart.ts";
import { positionOf } from "../positions/index.ts";

/** Who may read and write which layer of one brand. */
export interface MemoryAccess {
  /** The layer that a person names. It is refused when they may not read it. */
  readable(person_id: string, name: LayerName): MemoryLayer;
  /** One writes only where one may read, and into the layers that everybody's runs see only as an owner. */
  writable(person_id: string, name: LayerName): MemoryLayer;
  isOwner(person_id: string): boolean;
  position(id: string): Pick<MemoryPosition, "name"> | undefined;
  /** The id of the position in which a run under this assignment acts. */
  positionOf(actor: Required<Actor>): string | undefined;
}

const SHARED_TIERS: ReadonlySet<MemoryTier> = new Set(["package", "company", "department"]);

/** Each position with the duties that this person has in it. Being a member opens no position's layer. */
function positionsOf(chart: OrgChart, person_id: string): MemoryPosition[] {
  return chart.positions().map((position) => ({
    id: position.id,
    name: position.name.zh,
    duties: chart.assignmentsIn(position, person_id).map(({ role_id }) => role_id),
  }));
}

export function createMemoryAccess(
  { id: workspace_id, server }: Pick<Brand, "id" | "server">,
  chart: OrgChart,
): MemoryAccess {
  const heldRoles = (person_id: string): string[] =>
    server.roles.assignments.listByPerson(person_id, { workspace_id }).map(({ role_id }) => role_id);
  const isOwner = (person_id: string): boolean => heldRoles(person_id).includes(OWNER_ROLE_ID);

  function readable(person_id: string, { tier, scope_id }: LayerName): MemoryLayer {
    const held_roles = heldRoles(person_id);
    const verdict = canReadMemory({ tier, scope_id, person_id, held_roles, positions: positionsOf(chart, person_id) });
    if (!verdict.ok) throw new ApiError("forbidden", verdict.reason);
    // Without an owner a search covers the whole tier, which here would be everybody's memories.
    if (tier === "personal") return { workspace_id, tier, scope_id: person_id };
    return { workspace_id, tier, scope_id: tier === "company" ? workspace_id : (scope_id ?? "") };
  }

  return {
    readable,
    isOwner,

    writable(person_id, name) {
      const layer = readable(person_id, name);
      if (SHARED_TIERS.has(layer.tier) && !isOwner(person_id)) {
        throw new ApiError("forbidden", "这一层的记忆大家都会用到，只有这个品牌的所有者能改");
      }
      if (layer.scope_id === "") throw new ApiError("invalid_input", "要说清楚记到哪一个部门（scope_id）");
      return layer;
    },

    position(id) {
      const position = chart.positionFor(id);
      return position && { name: position.name.zh };
    },
    positionOf: ({ role_id, assignment_id }) => positionOf(chart, role_id, assignment_id).position_id,
  };
}
