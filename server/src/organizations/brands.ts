import {
  ApiError,
  DEFAULT_SESSION_TTL,
  type BrandRow,
  type BrandSession,
  type IdentityService,
  type Workspace,
} from "@plenvaro/api";
import { OPEN_APPROVAL_STATES, type Actor, type ApprovalState } from "@plenvaro/contracts";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import type { Brands, Server } from "../assembly/server.ts";
import { canAdministerOrganization, requireAdministrator, requireMember } from "./standing.ts";

/** Something went wrong, and waits for a person. */
const ALERT_STATES: readonly ApprovalState[] = ["apply_failed"];

/** An administrator sees every brand of the company, a member those that they are in. */
export function brandRows(
  { identity, brands }: Pick<Server, "identity" | "brands">,
  actor: Actor,
  org_id: string,
): BrandRow[] {
  const seesAll = canAdministerOrganization(requireMember(identity, actor, org_id), actor.person_id);
  return identity
    .brandsOf(org_id)
    .filter(({ id }) => seesAll || identity.activeMembership(id, actor.person_id))
    .map((workspace) => brandRow(brands, workspace, actor));
}

/** Whoever adds a brand owns it. It starts with the time zone and currency of the company's first. */
export function addBrand(
  { identity, roles, brands }: Pick<Server, "identity" | "roles" | "brands">,
  actor: Actor,
  org_id: string,
  name: string,
): BrandRow {
  requireAdministrator(identity, actor, org_id);
  if (name.trim() === "") throw new ApiError("invalid_input", "品牌名不能为空");
  const { person_id } = actor;
  const [first] = identity.brandsOf(org_id);
  const settings = { kind: first?.kind ?? "shared", tz: first?.tz, base_currency: first?.base_currency };
  // The assignment lies in another file and is committed first: a crash can leave it unused, but no brand ownerless.
  const workspace = identity.transaction(() => {
    const created = identity.createWorkspace({ ...settings, name, org_id, owner_id: person_id });
    roles.assignments.create({ person_id, workspace_id: created.id, role_id: OWNER_ROLE_ID, granted_by: person_id });
    return created;
  });
  brands.forWorkspace(workspace.id).events.append({
    type: "brand.created",
    actor: { kind: "person", id: person_id },
    payload: { organization_id: org_id },
  });
  return brandRow(brands, workspace, actor);
}

/** A session is bound to one brand, so another brand takes another. The old one stays valid. */
export function switchBrand(
  identity: IdentityService,
  actor: Actor,
  org_id: string,
  workspace_id: string,
): BrandSession {
  requireMember(identity, actor, org_id);
  const workspace = identity.getWorkspace(workspace_id);
  if (workspace?.org_id !== org_id) throw new ApiError("not_found", `这家公司下没有这个品牌：${workspace_id}`);
  if (!identity.activeMembership(workspace_id, actor.person_id)) {
    throw new ApiError("forbidden", "你不在这个品牌里；让公司管理员把你加进去");
  }
  const { token, expires_at } = identity.issue("session", actor.person_id, workspace_id, DEFAULT_SESSION_TTL);
  return { workspace_id, name: workspace.brand.name, session_token: token, ...(expires_at && { expires_at }) };
}

function brandRow(brands: Brands, { id, brand: { name, logo } }: Workspace, actor: Actor): BrandRow {
  const { cards } = brands.forWorkspace(id);
  const countOwn = (state: readonly ApprovalState[]): number =>
    cards.list({ state }).filter(({ routing }) => routing.recipients.some(({ person }) => person === actor.person_id))
      .length;
  return {
    workspace_id: id,
    name,
    ...(logo && { logo }),
    current: id === actor.workspace_id,
    pending_approvals: countOwn(OPEN_APPROVAL_STATES),
    alerts: countOwn(ALERT_STATES),
  };
}
