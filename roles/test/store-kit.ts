import { openStore } from "@plenvaro/core";
import {
  BUNDLED_ROLES,
  createRoleStore,
  ROLES_MIGRATIONS,
  type AssignmentInput,
  type RangeExpansion,
} from "../src/index.ts";

/** A store over the packaged roles. Handing in the store of an earlier one is a restart. */
export function packagedStore(store = openStore("roles.sqlite", ROLES_MIGRATIONS)) {
  const expansions: RangeExpansion[] = [];
  const roles = createRoleStore({
    store,
    packaged: BUNDLED_ROLES,
    onRangeExpanded: (change) => expansions.push(change),
  });
  const grant = (input: Partial<AssignmentInput> = {}) =>
    roles.assignments.create({
      person_id: "ann",
      workspace_id: "ws",
      role_id: "dtc.support",
      granted_by: "bo",
      ...input,
    });
  return { ...roles, store, grant, expansions };
}
