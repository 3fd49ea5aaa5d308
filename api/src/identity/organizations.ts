/*
 * Creates, changes and looks up companies, and ties workspaces to them as brands. The link is kept
 * on the workspace, as `org_id`, so finding a company's brands means filtering the list of
 * workspaces. Company data goes through `records`, workspace data through `directory`. Creation
 * and updates both build their result with `patched`, which makes a new object that is then put
 * whole. Migration joins the two sides: it creates the company, writes it again without a mode and
 * attaches the workspace, all in one transaction.
 */
import type { Clock, Store } from "@plenvaro/core";
import { ApiError } from "../gateway/api-error.ts";
import type { People } from "./people.ts";
import { brandNameOf, isActive, type BrandLabel, type Organization, type Workspace } from "./records.ts";
import { newId } from "./secrets.ts";
import type { Workspaces } from "./workspaces.ts";

/** What is left out stays as it is. A blank `domain` removes it. */
export interface OrganizationPatch {
  /**
   * Trimmed; a blank one is refused, not taken as a removal.
   */
  legal_name?: string | undefined;
  domain?: string | undefined;
  postal_address?: string | undefined;
  discoverable?: boolean | undefined;
  cloud_org_id?: string | undefined;
  mode?: string | undefined;
  mode_changed_at?: string | undefined;
  mode_changed_by?: string | undefined;
  mode_seen_by?: string[] | undefined;
}

export interface OrganizationInput extends OrganizationPatch {
  legal_name: string;
  owner_id: string;
  /**
   * Generated when left out; one that is already taken is a conflict.
   */
  id?: string | undefined;
}

export interface Organizations {
  createOrganization(input: OrganizationInput): Organization;
  getOrganization(id: string): Organization | undefined;
  requireOrganization(id: string): Organization;
  /** Oldest first. */
  listOrganizations(): Organization[];
  /** Those of which the person is an active member. */
  organizationsOf(person_id: string): Organization[];
  updateOrganization(id: string, patch: OrganizationPatch): Organization;
  brandsOf(org_id: string): Workspace[];
  attachWorkspaceToOrg(input: { workspace_id: string; org_id: string; brand_name?: string; kind?: string }): Workspace;
  /** Without a logo, the logo is removed. */
  setBrand(workspace_id: string, brand: BrandLabel): Workspace;
  /** Puts a workspace that has no organisation under a new one. */
  migrateWorkspace(
    input: { workspace_id: string } & Pick<OrganizationPatch, "legal_name" | "domain" | "discoverable">,
  ): {
    organization: Organization;
    workspace: Workspace;
    created: boolean;
  };
}

export interface OrganizationRecords {
  get(id: string): Organization | undefined;
  list(): Organization[];
  /**
   * Callers count on this to replace the whole record: a removed `domain` or `mode` is simply
   * missing from the object they pass.
   */
  put(organization: Organization): void;
}

export function createOrganizations(
  store: Store,
  clock: Clock,
  directory: People & Workspaces,
  records: OrganizationRecords,
): Organizations {
  const organizations: Organizations = {
    createOrganization({ id = newId("org"), owner_id, mode = "solo", ...details }) {
      const legal_name = validLegalName(details.legal_name);
      if (!directory.getPerson(owner_id)) throw new ApiError("not_found", `owner 不存在：${owner_id}`);
      if (records.get(id)) throw new ApiError("conflict", `组织已存在：${id}`);
      const created_at = clock.now();
      const members = [{ person_id: owner_id, role: "owner" as const, joined_at: created_at }];
      // A solo company starts out not discoverable, one with another mode discoverable; a
      // `discoverable` in the input wins, since `patched` lays the input over these values.
      const defaults = { id, legal_name, discoverable: mode !== "solo", owner_id, members, created_at, mode };
      const organization = patched(defaults, details);
      records.put(organization);
      return organization;
    },

    getOrganization: (id) => records.get(id),

    requireOrganization(id) {
      const organization = records.get(id);
      if (!organization) throw new ApiError("not_found", `组织不存在：${id}`);
      return organization;
    },

    listOrganizations: () => records.list(),

    // Goes through the whole list, as membership lives inside the records; someone with only ended
    // entries is not found.
    organizationsOf: (person_id) =>
      records
        .list()
        .filter(({ members }) => members.some((member) => member.person_id === person_id && isActive(member))),

    updateOrganization(id, patch) {
      // A patch carries neither owner nor members, so they can't change here.
      const organization = patched(organizations.requireOrganization(id), patch);
      records.put(organization);
      return organization;
    },

    brandsOf: (org_id) => directory.listWorkspaces().filter((workspace) => workspace.org_id === org_id),

    attachWorkspaceToOrg({ workspace_id, org_id, brand_name, kind }) {
      organizations.requireOrganization(org_id);
      const before = directory.requireWorkspace(workspace_id);
      // Attaching again to the same company is allowed, and so is moving away from an `org_id`
      // that has no record.
      if (before.org_id !== undefined && before.org_id !== org_id && records.get(before.org_id)) {
        throw new ApiError("conflict", `这个品牌已经挂在另一个组织下：${before.org_id}`);
      }
      // Keeps the logo. A blank `brand_name` counts as none: the name then falls back to the
      // present brand name, and from there to the workspace's own name.
      const brand = { ...before.brand, name: brand_name?.trim() || brandNameOf(before) };
      const workspace = { ...before, org_id, kind: kind ?? before.kind, brand };
      directory.putWorkspace(workspace);
      return workspace;
    },

    setBrand(workspace_id, { name, logo }) {
      const before = directory.requireWorkspace(workspace_id);
      if (name.trim() === "") throw new ApiError("invalid_input", "品牌名不能为空");
      // Builds the label anew instead of spreading the old one; that is how a left-out logo
      // disappears.
      const workspace = { ...before, brand: { name: name.trim(), ...(logo !== undefined && { logo }) } };
      directory.putWorkspace(workspace);
      return workspace;
    },

    migrateWorkspace({ workspace_id, legal_name, ...details }) {
      const workspace = directory.requireWorkspace(workspace_id);
      const known = workspace.org_id === undefined ? undefined : records.get(workspace.org_id);
      // A repeated call ends here: it writes nothing and gives the company already there, with
      // `created` false.
      if (known) return { organization: known, workspace, created: false };
      return store.transaction(() => {
        const input = { ...details, legal_name: legal_name?.trim() || workspace.name, owner_id: workspace.owner_id };
        // The server settles the mode later, from who really is a member.
        const { mode: _unsettled, ...organization } = organizations.createOrganization(input);
        // createOrganization has stored the record with mode "solo"; this second put takes the
        // mode out again. `discoverable` keeps what it got under "solo", false unless the input
        // gave a value.
        records.put(organization);
        const attached = organizations.attachWorkspaceToOrg({ workspace_id, org_id: organization.id });
        return { organization, workspace: attached, created: true };
      });
    },
  };
  return organizations;
}

function patched({ domain: oldDomain, ...organization }: Organization, patch: OrganizationPatch): Organization {
  const { legal_name, discoverable, cloud_org_id, mode, mode_changed_at, mode_changed_by, mode_seen_by } = patch;
  // `??` tells a blank domain from one left out: with "shop" stored, undefined keeps "shop", while
  // "" wins, is falsy below and so leaves the key out. The old domain is taken out of
  // `organization` in the parameters, or the spread would bring it back.
  const domain = (patch.domain ?? oldDomain)?.trim();
  return {
    ...organization,
    ...(legal_name !== undefined && { legal_name: validLegalName(legal_name) }),
    ...(domain && { domain }),
    ...(patch.postal_address !== undefined && { postal_address: patch.postal_address }),
    ...(discoverable !== undefined && { discoverable }),
    ...(cloud_org_id !== undefined && { cloud_org_id }),
    ...(mode !== undefined && { mode }),
    ...(mode_changed_at !== undefined && { mode_changed_at }),
    ...(mode_changed_by !== undefined && { mode_changed_by }),
    ...(mode_seen_by !== undefined && { mode_seen_by }),
  };
}

function validLegalName(given: string): string {
  const legal_name = given.trim();
  if (legal_name === "") throw new ApiError("invalid_input", "公司全称不能为空");
  return legal_name;
}
