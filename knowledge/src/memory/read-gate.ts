/*
 * Decides whether somebody may read one layer of memory, and gives the reason when not. The shared
 * tiers are open, personal memory depends on the asker, and a role or a position depends on the
 * roles held. It works only on what the request carries and looks nothing up.
 */
import type { MemoryTier } from "./memory-item.ts";

export interface MemoryPosition {
  id: string;
  name: string;
  /** Role ids. */
  duties: readonly string[];
}

export interface MemoryReadRequest {
  tier: MemoryTier;
  scope_id?: string;
  /** Who asks. */
  person_id?: string;
  held_roles: readonly string[];
  positions: readonly MemoryPosition[];
}

export type MemoryReadVerdict = { ok: true } | { ok: false; reason: string };

/** For `personal`, a missing scope means the asker's own: whoever reads has to narrow it to that. */
export function canReadMemory(request: MemoryReadRequest): MemoryReadVerdict {
  const reason = refusalOf(request);
  return reason === undefined ? { ok: true } : { ok: false, reason };
}

function refusalOf({ tier, scope_id, person_id, held_roles, positions }: MemoryReadRequest): string | undefined {
  if (tier === "package" || tier === "company" || tier === "department") return undefined;
  if (tier === "personal") {
    const isOwn = person_id === undefined || !scope_id || scope_id === person_id;
    return isOwn ? undefined : "「我的」记忆只有本人看得到，负责人也不行";
  }
  // Only "position" and "role" get this far, and neither can be judged without a scope.
  if (!scope_id) return `看${tier === "position" ? "岗位" : "职责"}层要说清楚是哪一个`;
  if (tier === "role") return held_roles.includes(scope_id) ? undefined : "这条职责不在你名下，看不了它那一层的记忆";

  const position = positions.find(({ id }) => id === scope_id);
  if (!position) return `没有这个岗位：${scope_id}`;
  // One shared duty is enough: duties a and b with held role b let the asker in.
  const holdsDuty = position.duties.some((role_id) => held_roles.includes(role_id));
  return holdsDuty ? undefined : "你不在这个岗位里，看不了它那一层的记忆";
}
