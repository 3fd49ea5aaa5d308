import type { IdentityService, Workspace } from "@plenvaro/api";
import { parseHostedEnv } from "@plenvaro/contracts/cloud/hosted-env";
import type { JsonFileForm } from "@plenvaro/core";
import { OWNER_ROLE_ID, type Assignment, type RoleStore } from "@plenvaro/roles";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { STARTUP_FILE } from "../own-files.ts";
import type { FileOwner, Server } from "../server.ts";

/** Linking a cloud account replaces it. */
export const PLACEHOLDER_OWNER = { email: "owner@plenvaro.local", name: "主人" };

/** The assignment names the owner and the brand, and stays on record whatever becomes of them. */
interface StartupRecord {
  version: 1;
  assignment_id?: string;
}

const FORM: JsonFileForm<StartupRecord> = {
  initial: { version: 1 },
  parse(json) {
    if (!isRecord(json) || typeof json.assignment_id !== "string") throw new Error("it names no assignment");
    return { version: 1, assignment_id: json.assignment_id };
  },
};

/**
 * Finds the server's owner and its startup brand, or makes them. That takes three files, so each step looks first for
 * what a start that was killed has left.
 */
export function settleStartup(
  files: FileOwner & Pick<Server, "env">,
  identity: IdentityService,
  roles: RoleStore,
): Server["startup"] {
  const file = files.openJsonFile(STARTUP_FILE, FORM);
  const { assignment_id } = file.read();
  let assignment = assignment_id === undefined ? undefined : roles.assignments.get(assignment_id);
  if (!assignment || !identity.getWorkspace(assignment.workspace_id)) {
    const hosted = parseHostedEnv(files.env);
    const id = hosted?.ok ? hosted.config.workspace_id : undefined;
    assignment = ownerAssignment(roles, identity.listWorkspaces()[0] ?? foundCompany(identity, id));
    file.write({ version: 1, assignment_id: assignment.id });
  }
  return { workspace_id: assignment.workspace_id, person_id: assignment.person_id, assignment };
}

/** A hosted server's brand has the `id` by which the cloud knows it. */
function foundCompany(identity: IdentityService, id: string | undefined): Workspace {
  return identity.transaction(() => {
    const owner_id = identity.createPerson(PLACEHOLDER_OWNER).id;
    const org_id = identity.createOrganization({ legal_name: "我的公司", owner_id }).id;
    return identity.createWorkspace({ id, name: "我的品牌", kind: "shared", owner_id, org_id });
  });
}

function ownerAssignment({ assignments }: RoleStore, { id: workspace_id, owner_id }: Workspace): Assignment {
  const grant = { workspace_id, role_id: OWNER_ROLE_ID };
  const [granted] = assignments.listByPerson(owner_id, grant);
  return granted ?? assignments.create({ ...grant, person_id: owner_id, granted_by: owner_id });
}
