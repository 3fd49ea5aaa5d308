import { baseRoleId } from "@plenvaro/contracts/team";

/** Whoever holds it owns the brand. */
export const OWNER_ROLE_ID = "common.owner";
/** What every member of a brand holds. */
export const MEMBER_ROLE_ID = "common.member";
/** Held as a member of the brand. A position may list them, but they are never its duties, and take no routed work. */
export const WORKSPACE_BASE_ROLES: readonly string[] = [MEMBER_ROLE_ID];

export const OWNER_POSITION_ID = "owner";
/** The general position. It has no duty of its own. */
export const ASSISTANT_POSITION_ID = "assistant";

const FORMER_ROLE_IDS = new Map([
  ["site.builder", "site.shopify-theme"],
  ["kol.meta", "kol.facebook"],
]);

/** The id that a role goes by now. */
export function resolveRoleId(role_id: string): string {
  return FORMER_ROLE_IDS.get(role_id) ?? role_id;
}

export function isWorkspaceBaseRole(role_id: string): boolean {
  return WORKSPACE_BASE_ROLES.includes(baseRoleId(role_id));
}

/** A company's copy of a role counts for the role that it was copied from. */
export function isDutyOf(role_id: string, duty: { role: string }): boolean {
  return duty.role === role_id || duty.role === baseRoleId(role_id);
}
