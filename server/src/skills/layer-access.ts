/*
 * Decides whether a person may read or change a skill layer, and turns the layer's name into the
 * owner id under which its overlays are kept. Reading has the full set of rules, and writing adds
 * one check for the shared layers before it relies on them. Refusals are thrown as `ApiError`, so
 * a returned string means that access was granted.
 */
import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { SkillLayerName } from "@plenvaro/api/routes/skills";
import type { Brand } from "../assembly/brand.ts";
import type { OrgChart } from "../organizations/chart/org-chart.ts";

/** Who may read and change which layer. Both give the layer's owner, as its overlays name it, or refuse. */
export interface LayerAccess {
  readable(person_id: string, layer: SkillLayerName): string;
  writable(person_id: string, layer: SkillLayerName): string;
}

export function createLayerAccess({ id: workspace_id, server }: Brand, chart: OrgChart): LayerAccess {
  const isOwner = (person_id: string): boolean => holdsOwnerRole(server, { person_id, workspace_id });

  function roleLayer(person_id: string, role_id: string): string {
    // Checked before any rights, so even the brand's owner gets "not_found" for a role that the
    // chart doesn't have.
    if (!chart.roleOf(role_id)) throw new ApiError("not_found", `没有这条职责：${role_id}`);
    const holds = chart.activeAssignments(person_id).some((assignment) => assignment.role_id === role_id);
    if (holds || isOwner(person_id)) return role_id;
    throw new ApiError("forbidden", "这条职责不在你名下，看不了也改不了它那一层的技能");
  }

  function positionLayer(person_id: string, position_id: string): string {
    const position = chart.positionFor(position_id);
    if (!position) throw new ApiError("not_found", `没有这个岗位：${position_id}`);
    // The id comes from the position that the chart found, not from the request.
    if (chart.assignmentsIn(position, person_id).length > 0 || isOwner(person_id)) return position.id;
    throw new ApiError("forbidden", "你不在这个岗位里，看不了也改不了它那一层的技能");
  }

  function readable(person_id: string, { tier, scope_id }: SkillLayerName): string {
    if (tier === "personal") {
      // Without a `scope_id` the person's own layer is meant. Ownership of the brand isn't
      // consulted here, so it opens nobody else's layer.
      if ((scope_id ?? person_id) === person_id) return person_id;
      throw new ApiError("forbidden", "技能的个人层只有本人看得到，负责人也不行");
    }
    // Nobody is placed in a department, so a brand has one such layer.
    if (tier === "company" || tier === "department") return workspace_id;
    if (scope_id === undefined) throw new ApiError("invalid_input", "要说清楚是哪一个岗位或职责（scope_id）");
    return tier === "role" ? roleLayer(person_id, scope_id) : positionLayer(person_id, scope_id);
  }

  return {
    readable,
    writable(person_id, layer) {
      if ((layer.tier === "company" || layer.tier === "department") && !isOwner(person_id)) {
        throw new ApiError("forbidden", "这一层的技能大家都会用到，只有这个品牌的所有者能改");
      }
      // For a role, a position or a personal layer, whoever may read it may also change it.
      return readable(person_id, layer);
    },
  };
}
