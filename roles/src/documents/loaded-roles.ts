import type { Store, StoredRecords } from "@plenvaro/core";
import { deepFreeze } from "@quorvane-ai/kiv-util-values";
import { RoleError } from "../role-error.ts";
import type { RoleSource } from "./bundled-roles.ts";
import type { RoleDefinition } from "./role-definition.ts";

interface StoredCopy {
  id: string;
  workspace_id: string;
  role: RoleDefinition;
}

export interface LoadedRolesOptions {
  store: Store;
  roles: readonly RoleDefinition[];
  packaged?: RoleSource;
  onRegister: () => void;
}

/**
 * The role documents in force. They are frozen: a role changes by being registered again.
 *
 * A brand's copy of a role is seen by that brand only, yet its id is unique on the server. So the role of an assignment
 * is found by its id alone, while an id that comes from a request is looked up with the caller's `workspace_id`.
 */
export class LoadedRoles {
  private readonly byId = new Map<string, RoleDefinition>();
  private readonly brandOfCopy = new Map<string, string>();
  private readonly copies: StoredRecords<StoredCopy, Record<never, never>>;
  private readonly packaged: RoleSource | undefined;
  private readonly onRegister: () => void;

  constructor({ store, roles, packaged, onRegister }: LoadedRolesOptions) {
    this.packaged = packaged;
    this.onRegister = onRegister;
    this.copies = store.records("role_copies", (_: StoredCopy) => ({}));
    for (const role of roles) this.register(role);
    for (const copy of this.copies.list({})) this.registerCopy(copy);
  }

  get(id: string, workspace_id?: string): RoleDefinition | undefined {
    if (workspace_id !== undefined && !this.isSeenBy(id, workspace_id)) return undefined;
    return this.byId.get(id) ?? this.packaged?.get(id);
  }

  require(id: string, workspace_id?: string): RoleDefinition {
    const role = this.get(id, workspace_id);
    if (!role) throw new RoleError("not_found", `没有这个职责：${id}`);
    return role;
  }

  /** The roles that all brands share, and the copies of this one. */
  list(workspace_id?: string): RoleDefinition[] {
    const ids = new Set([...(this.packaged?.ids() ?? []), ...this.byId.keys()]);
    return [...ids].filter((id) => this.isSeenBy(id, workspace_id)).map((id) => this.require(id));
  }

  /** Adds a role, or takes the place of the one with its id, for its present holders too. */
  register(role: RoleDefinition): void {
    this.byId.set(role.id, deepFreeze(structuredClone(role)));
    this.onRegister();
  }

  /** The id for the next copy of a role: no brand has it yet. */
  freeCopyId(from: string): string {
    let id = `${from}-custom`;
    for (let number = 2; this.get(id); number += 1) id = `${from}-custom-${number}`;
    return id;
  }

  /** Stores a brand's own role, new or changed, and registers it, now and at every start. It has been checked. */
  putCopy(workspace_id: string, role: RoleDefinition): RoleDefinition {
    const { id } = role;
    if (this.get(id) && this.brandOfCopy.get(id) !== workspace_id) {
      throw new RoleError("conflict", `职责 ${id} 已经有了`);
    }
    const copy: StoredCopy = { id, workspace_id, role: { ...role, source: "custom" } };
    this.copies.put(copy);
    this.registerCopy(copy);
    return this.require(id);
  }

  private registerCopy({ id, workspace_id, role }: StoredCopy): void {
    this.brandOfCopy.set(id, workspace_id);
    this.register(role);
  }

  private isSeenBy(id: string, workspace_id: string | undefined): boolean {
    return (this.brandOfCopy.get(id) ?? workspace_id) === workspace_id;
  }
}
