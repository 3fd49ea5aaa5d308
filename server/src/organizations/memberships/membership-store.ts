/*
 * Keeps invite codes and membership requests in one SQLite file. Codes are found by their hash and
 * read back from a sealed JSON column, while requests go through the store's generic records with
 * three columns to filter by. `requestView` cuts a stored request down to what may be shown
 * outside.
 */
import { hashOfToken, type MembershipRequestView } from "@plenvaro/api";
import type { Migration, Store } from "@plenvaro/core";

/** Shared by all brands: a peer names a code or a request, and that picks the brand. */
export const INVITES_FILE = "invites.sqlite";

export const INVITES_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      -- The key is the hash of the code. The code itself stands only in the sealed record.
      CREATE TABLE onboarding_invites (code TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX onboarding_invites_by_brand ON onboarding_invites (workspace_id);

      CREATE TABLE onboarding_requests (
        id TEXT PRIMARY KEY,
        workspace_id TEXT NOT NULL,
        direction TEXT NOT NULL,
        status TEXT NOT NULL,
        json TEXT NOT NULL
      );
      CREATE INDEX onboarding_requests_by_brand ON onboarding_requests (workspace_id, direction, status);
    `,
  },
];

export interface InviteCode {
  code: string;
  workspace_id: string;
  created_by: string;
  expires_at: string;
  /**
   * Counts down by one with each request made by the code; at 0 the code is no longer usable.
   */
  uses_left: number;
}

export interface MembershipRequest extends Omit<MembershipRequestView, "remote"> {
  workspace_id: string;
  /** Outbound: the installation that was found on the local network. Inbound: the applicant. */
  peer_id?: string;
  /** Inbound. The ticket itself never reaches this side before it is shown. */
  ticket_hash?: string;
  /**
   * Inbound. Missing until the owners' card has been proposed, which happens after the request is
   * first stored.
   */
  card_id?: string;
  /** Outbound: whose request it is. */
  applied_by?: string;
  /** Outbound, and sealed. */
  remote?: Remote;
}

export interface Remote extends NonNullable<MembershipRequestView["remote"]> {
  /** The peer's id for the request. */
  request_id: string;
  /**
   * Shown to the peer to prove that the request is ours; the peer compares its hash with the one
   * it stored.
   */
  ticket: string;
  via: MembershipRequest["via"];
  company_key?: string;
}

export type MembershipStore = ReturnType<typeof membershipStoreOf>;

export function membershipStoreOf(store: Store) {
  // Table, key and column must be the same here as in `putCode`, which seals with them. The result
  // can be undefined, which `code` passes on and `codes` leaves out.
  const open = ({ code, json }: { code: string; json: string }) =>
    store.sealer.dec("onboarding_invites", code, "json", json) as InviteCode | undefined;
  // The condition becomes part of the SQL text, so it has to be a fixed string, with values bound
  // through `?`.
  const select = (condition: string) =>
    store.prepare<{ code: string; json: string }>(`SELECT code, json FROM onboarding_invites WHERE ${condition}`);
  return {
    requests: store.records("onboarding_requests", ({ workspace_id, direction, status }: MembershipRequest) => ({
      workspace_id,
      direction,
      status,
    })),

    code(code: string): InviteCode | undefined {
      // The table holds no plain code, so the one presented is hashed and looked up by that.
      const row = select("code = ?").get(hashOfToken(code));
      return row && open(row);
    },

    /** Newest first. */
    codes: (workspace_id: string): InviteCode[] =>
      select("workspace_id = ? ORDER BY rowid DESC")
        .all(workspace_id)
        .flatMap((row) => open(row) ?? []),

    // Also the way to update a code. On conflict just the JSON is replaced: the row keeps its
    // rowid, so spending a use doesn't move the code up in `codes`, and it keeps its
    // `workspace_id` column.
    putCode(invite: InviteCode): void {
      const key = hashOfToken(invite.code);
      store
        .prepare(
          `INSERT INTO onboarding_invites (code, workspace_id, json) VALUES (?, ?, ?)
           ON CONFLICT (code) DO UPDATE SET json = excluded.json`,
        )
        .run(key, invite.workspace_id, store.sealer.enc("onboarding_invites", key, "json", invite));
    },

    transaction: <Result>(write: () => Result): Result => store.transaction(write),
  };
}

/** Without the ticket and its hash. */
export function requestView(request: MembershipRequest): MembershipRequestView {
  // Fields are picked by name, so one added to the stored request stays private until it is listed
  // here. Of `remote`, only the address, status and label go out.
  const { id, person, via, status, direction, created_at, decided_at, superseded_reason, person_id, remote } = request;
  return {
    id,
    person,
    via,
    status,
    direction,
    created_at,
    ...(decided_at && { decided_at }),
    ...(superseded_reason && { superseded_reason }),
    ...(person_id && { person_id }),
    ...(remote && {
      remote: { base: remote.base, status: remote.status, ...(remote.label && { label: remote.label }) },
    }),
  };
}
