import type { Store } from "@plenvaro/core";
import { roleFromDocument, type RoleDefinition } from "@plenvaro/roles";
import type { Server } from "../../assembly/server.ts";

/** The roles that brands have copied. All are loaded in the one role store, and each is seen by its own brand only. */
export interface RoleCopies {
  /** Nothing for a packaged role. */
  brandOf(role_id: string): string | undefined;
  isVisible(workspace_id: string, role_id: string): boolean;
  /** Checks the document, stores it and puts it in force. It takes the place of the brand's copy with that id. */
  put(workspace_id: string, document: RoleDefinition): RoleDefinition;
}

/** Registers the stored copies, so that their holders have their rights from the first request on. */
export function loadRoleCopies(store: Store, server: Pick<Server, "roles" | "report">): RoleCopies {
  const { roles } = server.roles;
  const brands = new Map<string, string>();
  const put = store.prepare(
    `INSERT INTO org_role_copies (id, workspace_id, json) VALUES (?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET json = excluded.json`,
  );
  const stored = store.prepare<{ id: string; workspace_id: string; json: string }>(
    "SELECT id, workspace_id, json FROM org_role_copies ORDER BY rowid",
  );

  for (const { id, workspace_id, json } of stored.all()) {
    // The id of a damaged copy stays taken: its holders must not come into the rights of a later one.
    brands.set(id, workspace_id);
    try {
      roles.register(parseCopy(id, json));
    } catch (error) {
      server.report(`loading the role copy ${id}`, error);
    }
  }

  return {
    brandOf: (role_id) => brands.get(role_id),
    isVisible: (workspace_id, role_id) => (brands.get(role_id) ?? workspace_id) === workspace_id,
    put(workspace_id, document) {
      const json = JSON.stringify(document);
      const role = parseCopy(document.id, json);
      put.run(role.id, workspace_id, json);
      brands.set(role.id, workspace_id);
      roles.register(role);
      return role;
    },
  };
}

function parseCopy(id: string, json: string): RoleDefinition {
  return roleFromDocument(JSON.parse(json), `org:copy:${id}`);
}
