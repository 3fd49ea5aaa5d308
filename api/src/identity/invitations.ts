/*
 * Creates invitations to a workspace and turns an accepted one into a person with a membership. An
 * invitation is stored as JSON beside the columns that it is looked up by: the hash of its token,
 * its id and its workspace. Accepting and revoking both set `used`, after which the token no
 * longer opens it. Accepting goes through the same check as opening, then makes its changes in one
 * transaction.
 */
import type { Clock, Store } from "@plenvaro/core";
import { ApiError } from "../gateway/api-error.ts";
import { validEmail, type People } from "./people.ts";
import type { Invitation, Membership, Person, Workspace } from "./records.ts";
import { expiryAfter, hasExpired, hashOfToken, newId, newToken } from "./secrets.ts";
import type { Workspaces } from "./workspaces.ts";

export const DEFAULT_INVITE_TTL = 7 * 24 * 60 * 60 * 1000;

export interface InvitationInput
  extends
    Pick<Invitation, "workspace_id" | "email" | "name" | "position_id" | "invited_by">,
    Partial<Pick<Invitation, "role" | "ranges">> {
  /**
   * Turned into `expires_at` on creation and not stored itself; seven days if left out.
   */
  ttlMs?: number;
}

export interface AcceptedInvitation {
  invitation: Invitation;
  person: Person;
  membership: Membership;
  workspace: Workspace;
}

export interface Invitations {
  createInvitation(input: InvitationInput): { invitation: Invitation; token: string };
  /** Oldest first, also those that are used or expired. */
  listInvitations(workspace_id: string): Invitation[];
  /** The invitation that the token would accept. One that is unknown, used or expired is not found. */
  openInvitation(token: string): Invitation;
  /** One that was accepted or revoked before is given unchanged. */
  revokeInvitation(workspace_id: string, id: string): Invitation | undefined;
  /** Makes the person and the membership where they are missing. */
  acceptInvitation(token: string, input?: { name?: string | undefined }): AcceptedInvitation;
}

export function createInvitations(store: Store, clock: Clock, directory: People & Workspaces): Invitations {
  // The condition becomes part of the SQL text, so it must be a fixed string from this code.
  // Values go in as parameters, in the order of the question marks.
  function find(condition: string, ...parameters: string[]): Invitation | undefined {
    const row = store.prepare<{ json: string }>(`SELECT json FROM invitations WHERE ${condition}`).get(...parameters);
    return row && (JSON.parse(row.json) as Invitation);
  }

  // Writes only the JSON. Hash, id and workspace have columns of their own, so a change to the id
  // or the workspace here would leave the row found by its old values.
  function save(invitation: Invitation): Invitation {
    store.prepare("UPDATE invitations SET json = ? WHERE id = ?").run(JSON.stringify(invitation), invitation.id);
    return invitation;
  }

  // Unknown, used, revoked and expired tokens all end in the same error, so the caller can't tell
  // which it was.
  function openInvitation(token: string): Invitation {
    const invitation = find("hash = ?", hashOfToken(token));
    if (invitation && !invitation.used && !hasExpired(clock, invitation.expires_at)) return invitation;
    throw new ApiError("not_found", "邀请链接无效或已过期");
  }

  return {
    openInvitation,

    listInvitations: (workspace_id) =>
      store
        .prepare<{ json: string }>("SELECT json FROM invitations WHERE workspace_id = ? ORDER BY rowid")
        .all(workspace_id)
        .map(({ json }) => JSON.parse(json) as Invitation),

    // Input is spread first, so the checked email and the generated fields win over what was
    // passed in. The plain token is returned once and can't be read from the store later, which
    // has only its hash.
    createInvitation({ ttlMs = DEFAULT_INVITE_TTL, role = "member", ranges = [], ...input }) {
      directory.requireWorkspace(input.workspace_id);
      const invitation: Invitation = {
        ...input,
        id: newId("inv"),
        email: validEmail(input.email),
        role,
        ranges,
        created_at: clock.now(),
        expires_at: expiryAfter(clock, ttlMs),
        used: false,
      };
      const token = newToken("inv");
      store
        .prepare("INSERT INTO invitations (hash, id, workspace_id, json) VALUES (?, ?, ?, ?)")
        .run(hashOfToken(token), invitation.id, invitation.workspace_id, JSON.stringify(invitation));
      return { invitation, token };
    },

    revokeInvitation(workspace_id, id) {
      // The workspace is part of the search, so an id that belongs to another workspace finds
      // nothing.
      const invitation = find("workspace_id = ? AND id = ?", workspace_id, id);
      if (!invitation || invitation.used) return invitation;
      // Sets `used` just as accepting does; `revoked_at` is what tells the two apart.
      return save({ ...invitation, used: true, revoked_at: clock.now() });
    },

    acceptInvitation(token, input) {
      const open = openInvitation(token);
      const { workspace_id, email, role, ranges } = open;
      const workspace = directory.getWorkspace(workspace_id);
      if (!workspace) throw new ApiError("not_found", "工作区不存在");
      // The name given on acceptance comes first, then the one in the invitation, then the part of
      // the email before "@". `||` instead of `??` also passes over names that are empty or only
      // spaces.
      const name = input?.name?.trim() || open.name?.trim() || email.split("@")[0] || email;
      // Person, membership and used mark are kept together or not at all. A failure halfway leaves
      // the invitation open for another try.
      return store.transaction(() => {
        const person = directory.createPerson({ email, name });
        // Someone who already belongs to the workspace keeps that membership as it is; the
        // invitation's role and ranges then have no effect.
        const membership =
          directory.activeMembership(workspace_id, person.id) ??
          directory.addMember({ workspace_id, person_id: person.id, role, ranges });
        const invitation = save({ ...open, used: true, accepted_at: clock.now(), accepted_by: person.id });
        return { invitation, person, membership, workspace };
      });
    },
  };
}
