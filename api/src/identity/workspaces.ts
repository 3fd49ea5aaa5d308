/*
 * Stores workspaces and the memberships of people in them. Workspaces are whole records in the
 * store, while memberships are table rows; `addMember` refuses a second active one for the same
 * person and workspace. Leaving only sets `left_at`, so a person who joins again gets a further
 * row and the old one remains. Stored forms differ a little from those handed out, and `withBrand`
 * and `toMembership` convert them on reading. Writes that belong together run in one transaction.
 */
import { DEFAULT_WORKSPACE_POLICY } from "@plenvaro/contracts/team";
import type { Clock, Store } from "@plenvaro/core";
import { ApiError } from "../gateway/api-error.ts";
import type { People } from "./people.ts";
import { brandNameOf, type BrandLabel, type Membership, type Workspace } from "./records.ts";
import { newId } from "./secrets.ts";

export interface WorkspaceInput {
  name: string;
  kind: string;
  owner_id: string;
  org_id?: string | undefined;
  /**
   * Blank counts as left out; the brand then takes the workspace's name.
   */
  brand_name?: string | undefined;
  tz?: string | undefined;
  base_currency?: string | undefined;
  id?: string | undefined;
}

export interface Workspaces {
  /** With the owner's membership. */
  createWorkspace(input: WorkspaceInput): Workspace;
  getWorkspace(id: string): Workspace | undefined;
  requireWorkspace(id: string): Workspace;
  /** Oldest first. */
  listWorkspaces(): Workspace[];
  putWorkspace(workspace: Workspace): void;
  /** Those in which the person is an active member, the one joined first at the front. */
  workspacesOf(person_id: string): Workspace[];
  /** Ended memberships too. */
  members(workspace_id: string): Membership[];
  activeMembership(workspace_id: string, person_id: string): Membership | undefined;
  addMember(input: Omit<Membership, "joined_at">): Membership;
  /** Does nothing for someone who is no active member. */
  setMembershipRole(workspace_id: string, person_id: string, role: string): void;
  /** Also revokes every token of the person for that workspace. Gives the membership that it ended. */
  leaveWorkspace(workspace_id: string, person_id: string): Membership | undefined;
}

/**
 * A stored record may lack its brand; withBrand fills it in.
 */
type StoredWorkspace = Omit<Workspace, "brand"> & { brand?: BrandLabel };
/**
 * The table holds `ranges` as JSON text, and null for a membership that hasn't ended.
 */
type MembershipRow = Omit<Membership, "ranges" | "left_at"> & { ranges: string; left_at: string | null };

/**
 * Takes the workspace first, then the person; the value that an UPDATE sets is bound before both.
 */
const ACTIVE_MEMBERSHIP = "workspace_id = ? AND person_id = ? AND left_at IS NULL";

export function createWorkspaces(store: Store, clock: Clock, people: People): Workspaces {
  const records = store.records("workspaces", (_workspace: StoredWorkspace) => ({}));
  const active = store.prepare<MembershipRow>(`SELECT * FROM memberships WHERE ${ACTIVE_MEMBERSHIP}`);
  const ofWorkspace = store.prepare<MembershipRow>("SELECT * FROM memberships WHERE workspace_id = ? ORDER BY rowid");
  const ofPerson = store.prepare<MembershipRow>(
    "SELECT * FROM memberships WHERE person_id = ? AND left_at IS NULL ORDER BY rowid",
  );

  const workspaces: Workspaces = {
    createWorkspace(input) {
      const { owner_id } = input;
      if (!people.getPerson(owner_id)) throw new ApiError("not_found", `owner 不存在：${owner_id}`);
      const workspace = newWorkspace(input);
      // put would otherwise replace the workspace that has this id.
      if (records.get(workspace.id)) throw new ApiError("conflict", `工作区已存在：${workspace.id}`);
      store.transaction(() => {
        // Has to come before addMember, which throws for a workspace that isn't stored. The
        // transaction keeps a workspace from being left without its owner's membership.
        records.put(workspace);
        workspaces.addMember({ workspace_id: workspace.id, person_id: owner_id, role: "owner", ranges: [] });
      });
      return workspace;
    },

    getWorkspace(id) {
      const stored = records.get(id);
      return stored && withBrand(stored);
    },

    requireWorkspace(id) {
      const workspace = workspaces.getWorkspace(id);
      if (!workspace) throw new ApiError("not_found", `工作区不存在：${id}`);
      return workspace;
    },

    listWorkspaces: () => records.list().map(withBrand),
    putWorkspace: (workspace) => records.put(workspace),
    // A membership whose workspace has no record is left out.
    workspacesOf: (person_id) =>
      ofPerson.all(person_id).flatMap((row) => workspaces.getWorkspace(row.workspace_id) ?? []),
    members: (workspace_id) => ofWorkspace.all(workspace_id).map(toMembership),

    activeMembership(workspace_id, person_id) {
      const row = active.get(workspace_id, person_id);
      return row && toMembership(row);
    },

    addMember(input) {
      const { workspace_id, person_id, role, ranges, left_at } = input;
      workspaces.requireWorkspace(workspace_id);
      people.requirePerson(person_id);
      // Looks at active rows alone, so an ended membership is no obstacle to joining again.
      if (active.get(workspace_id, person_id)) throw new ApiError("conflict", `已是成员：${person_id}`);
      const joined_at = clock.now();
      store
        .prepare(
          "INSERT INTO memberships (workspace_id, person_id, role, ranges, joined_at, left_at) VALUES (?, ?, ?, ?, ?, ?)",
        )
        .run(workspace_id, person_id, role, JSON.stringify(ranges), joined_at, left_at ?? null);
      return { ...input, joined_at };
    },

    setMembershipRole(workspace_id, person_id, role) {
      // Ended rows keep the role they ended with.
      store.prepare(`UPDATE memberships SET role = ? WHERE ${ACTIVE_MEMBERSHIP}`).run(role, workspace_id, person_id);
    },

    leaveWorkspace: (workspace_id, person_id) =>
      store.transaction(() => {
        // Runs even when there is no active membership, so tokens left from an earlier one are
        // revoked too.
        store
          .prepare("UPDATE tokens SET revoked = 1 WHERE workspace_id = ? AND person_id = ?")
          .run(workspace_id, person_id);
        // RETURNING gives the row just ended, with its `left_at` set. A repeated call matches no
        // row, so the first `left_at` stands and the answer is undefined.
        const row = store
          .prepare<MembershipRow>(`UPDATE memberships SET left_at = ? WHERE ${ACTIVE_MEMBERSHIP} RETURNING *`)
          .get(clock.now(), workspace_id, person_id);
        return row && toMembership(row);
      }),
  };
  return workspaces;
}

function newWorkspace(input: WorkspaceInput): Workspace {
  // The defaults stand in for undefined alone; an empty `tz` would be kept as it is.
  const { id = newId("ws"), kind, owner_id, org_id, brand_name, tz = "Asia/Shanghai", base_currency = "USD" } = input;
  const name = input.name.trim();
  if (name === "") throw new ApiError("invalid_input", "name 不能为空");
  return {
    id,
    schema_version: 1,
    kind,
    name,
    ...(org_id !== undefined && { org_id }),
    brand: { name: brand_name?.trim() || name },
    tz,
    base_currency,
    runtime: { mode: "local", endpoint: "local" },
    owner_id,
    policy: DEFAULT_WORKSPACE_POLICY(id),
    registries: [],
    status: "active",
  };
}

function withBrand(stored: StoredWorkspace): Workspace {
  // A brand that is stored is passed on untouched; one filled in here is not written back by
  // reading.
  return { ...stored, brand: stored.brand ?? { name: brandNameOf(stored) } };
}

function toMembership({ ranges, left_at, ...row }: MembershipRow): Membership {
  // A null `left_at` becomes a missing key, because isActive tests for undefined and would take
  // null for ended.
  return { ...row, ranges: JSON.parse(ranges) as Membership["ranges"], ...(left_at !== null && { left_at }) };
}
