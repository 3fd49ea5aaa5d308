/*
 * Turns position rows into the answer that the owner's agent gets. Role ids serve only to tell
 * whether a position covers the whole workspace and which duties to name, and then they are
 * dropped. Ranges become a short text, counted by kind.
 */
import { MEMBER_ROLE_ID, OWNER_ROLE_ID } from "@plenvaro/roles";

type Ranges = readonly { kind: string }[];

export interface PositionRow {
  name: string;
  roles: readonly { role_id: string; name: string }[];
  holders: readonly { name: string; ranges: Ranges }[];
}

/** They hold in the whole brand without being given a range. */
const WORKSPACE_WIDE_ROLES = new Set([OWNER_ROLE_ID, MEMBER_ROLE_ID]);

const RANGE_NOUNS = new Map([
  ["brand", "品牌"],
  ["store", "店铺"],
  ["account", "账号"],
  ["market", "市场"],
  ["product_line", "产品线"],
  ["department", "部门"],
]);

/** In the words that the owner uses, with no ids for the model to repeat. */
export function positionsAnswer(rows: readonly PositionRow[]) {
  return { positions: rows.map(positionOf) };
}

function positionOf({ name, roles, holders }: PositionRow) {
  // `every` is true for an empty list, so without the length check a position with no roles would
  // count as workspace-wide.
  const isWorkspaceWide = roles.length > 0 && roles.every(({ role_id }) => WORKSPACE_WIDE_ROLES.has(role_id));
  // The member role is left out beside others but kept when it stands alone: member and x give x,
  // member alone stays.
  const duties = roles.length > 1 ? roles.filter(({ role_id }) => role_id !== MEMBER_ROLE_ID) : roles;
  return {
    name,
    duties: duties.map((duty) => duty.name),
    holders: holders.map(({ name: holder, ranges }) => ({
      name: holder,
      range: isWorkspaceWide && ranges.length === 0 ? "整个工作区" : rangeText(ranges),
      has_range: isWorkspaceWide || ranges.length > 0,
    })),
    staffed: holders.length > 0,
  };
}

function rangeText(ranges: Ranges): string {
  if (ranges.length === 0) return "还没划范围";
  // Kinds keep the order in which they first appear: store, brand, store gives "2 个店铺、1 个品牌".
  return [...Map.groupBy(ranges, ({ kind }) => kind)]
    .map(([kind, { length }]) => `${length} 个${RANGE_NOUNS.get(kind) ?? "范围"}`)
    .join("、");
}
