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
import type { Server } from "../../assembly/server.ts";
import { profile } from "../../onboarding/profile/feature.ts";
import { canAdministerOrganization, requireAdministrator, requireMember } from "./standing.ts";

/** Something went wrong, and waits for a person. */
const ALERT_STATES: readonly ApprovalState[] = ["apply_failed"];

/** What later features know of a brand. They fill these in their `start`, and answer without installing anything. */
export interface BrandReaders {
  salesToday?(workspace_id: string, viewer: Actor): BrandRow["sales_today"];
  background?(workspace_id: string): Promise<BrandRow["background"]>;
}

interface RowSources {
  server: Pick<Server, "identity" | "roles" | "brands" | "shared">;
  readers: BrandReaders;
}

/** An administrator sees every brand of the company, a member those that they are in. */
export function brandRows(sources: RowSources, actor: Actor, org_id: string): Promise<BrandRow[]> {
  const { identity } = sources.server;
  const seesAll = canAdministerOrganization(requireMember(identity, actor, org_id), actor.person_id);
  const seen = identity.brandsOf(org_id).filter(({ id }) => seesAll || identity.activeMembership(id, actor.person_id));
  return Promise.all(seen.map((workspace) => brandRow(sources, workspace, actor)));
}

/** Whoever adds a brand owns it. It starts with the time zone and currency of the company's first. */
export function addBrand(sources: RowSources, actor: Actor, org_id: string, name: string): Promise<BrandRow> {
  const { identity, roles, brands } = sources.server;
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
  return brandRow(sources, workspace, actor);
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

async function brandRow(
  { server, readers }: RowSources,
  { id, brand: { name, logo } }: Workspace,
  actor: Actor,
): Promise<BrandRow> {
  const { isPluginDeskCard } = await import("@plenvaro/contracts/social");
  const { cards } = server.brands.forWorkspace(id);
  const ownCards = (state: readonly ApprovalState[]) =>
    cards.list({ state }).filter(({ routing }) => routing.recipients.some(({ person }) => person === actor.person_id));
  const { vertical, storefront_platform } = server.shared(profile).of(id).brandProfile();
  const sales_today = readers.salesToday?.(id, actor);
  const background = await readers.background?.(id);
  return {
    workspace_id: id,
    name,
    ...(logo && { logo }),
    current: id === actor.workspace_id,
    ...(vertical && { vertical }),
    ...(storefront_platform && { storefront_platform }),
    pending_approvals: ownCards(OPEN_APPROVAL_STATES).filter((card) => !isPluginDeskCard(card)).length,
    alerts: ownCards(ALERT_STATES).length,
    ...(sales_today && { sales_today }),
    ...(background && { background }),
  };
}
