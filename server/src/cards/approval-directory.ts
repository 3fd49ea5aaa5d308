import { OWNER_ROLE_ID } from "@plenvaro/roles";
import type { ApprovalDirectory } from "@plenvaro/txn";

/** What only the organisation knows of the way that a card takes. */
export type CardRouter = Pick<ApprovalDirectory, "approvalFlow" | "routingOf">;

export interface DirectoryOptions {
  owner(workspace_id: string): string;
  assignments: {
    listByRole(role_id: string, filter: { workspace_id: string }): { person_id: string; revoked_at?: string | null }[];
  };
}

/** Every answer is that of the card's own brand: a timer's pass has no current one. */
export function createApprovalDirectory(options: DirectoryOptions): ApprovalDirectory {
  const { assignments } = options;
  return {
    owner: (workspace_id) => options.owner(workspace_id),
    scopeManager({ workspace_id, proposer }) {
      const owner = options.owner(workspace_id);
      const managers = assignments
        .listByRole(OWNER_ROLE_ID, { workspace_id })
        .filter(
          ({ person_id, revoked_at }) => !revoked_at && !(proposer.kind === "person" && proposer.id === person_id),
        );
      return managers.find(({ person_id }) => person_id !== owner)?.person_id ?? owner;
    },
  };
}
