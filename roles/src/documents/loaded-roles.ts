import { deepFreeze } from "@quorvane-ai/kiv-util-values";
import { RoleError } from "../role-error.ts";
import type { RoleDefinition } from "./role-definition.ts";

/** The role documents in force. They are frozen: a role changes by being registered again. */
export class LoadedRoles {
  private readonly byId = new Map<string, RoleDefinition>();
  private readonly onRegister: () => void;

  constructor(roles: readonly RoleDefinition[], onRegister: () => void) {
    this.onRegister = onRegister;
    for (const role of roles) this.register(role);
  }

  get(id: string): RoleDefinition | undefined {
    return this.byId.get(id);
  }

  require(id: string): RoleDefinition {
    const role = this.get(id);
    if (!role) throw new RoleError("not_found", `没有这个职责：${id}`);
    return role;
  }

  list(): RoleDefinition[] {
    return [...this.byId.values()];
  }

  /** Adds a role, or takes the place of the one with its id, for its present holders too. */
  register(role: RoleDefinition): void {
    this.byId.set(role.id, deepFreeze(structuredClone(role)));
    this.onRegister();
  }
}
