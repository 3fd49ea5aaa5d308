/*
 * Keeps in one JSON file which brand owns each connection, and which other brands had recorded it
 * too. Every change reads the current state and writes back a whole new one, so no copy is held
 * here. Changes to claims go through storeClaims, which leaves the conflicts alone, while
 * addConflict leaves the claims alone.
 */
import type { JsonFile, JsonFileForm } from "@plenvaro/core";
import { z } from "zod";

const Claim = z.object({
  connection_id: z.string(),
  /** The brand that owns it. */
  workspace_id: z.string(),
  via: z.enum(["migrated", "connected"]),
  since: z.string(),
  service: z.string().optional(),
  connection_name: z.string().optional(),
});

const Conflict = z.object({
  connection_id: z.string(),
  kept_by: z.string(),
  moved_from: z.string(),
  at: z.string(),
});

const Owners = z.object({ claims: z.array(Claim), conflicts: z.array(Conflict) });

export type ConnectionClaim = z.infer<typeof Claim>;
export type OwnerConflict = z.infer<typeof Conflict>;
export type OwnersState = z.infer<typeof Owners>;

export const OWNERS_FORM: JsonFileForm<OwnersState> = {
  initial: { claims: [], conflicts: [] },
  // Throws when the content doesn't fit the schema, and drops keys that the schema doesn't name.
  parse: (json) => Owners.parse(json),
};

/** Which brand each connection of the shared runtime belongs to. One for the whole server. */
export class ConnectionOwners {
  private readonly file: JsonFile<OwnersState>;

  constructor(file: JsonFile<OwnersState>) {
    this.file = file;
  }

  ownerOf(connection_id: string): string | undefined {
    return this.claimOf(connection_id)?.workspace_id;
  }

  claim(claim: ConnectionClaim): void {
    // An earlier claim on the same connection is replaced, whoever held it, so a connection has
    // one owner at most after this.
    this.storeClaims([...this.others(claim.connection_id), { ...claim }]);
  }

  /** Whether it was not recorded before. */
  addConflict(conflict: OwnerConflict): boolean {
    const state = this.file.read();
    // The time isn't compared: the same conflict met again later counts as known and keeps its
    // first date.
    const isKnown = state.conflicts.some(
      ({ connection_id, kept_by, moved_from }) =>
        connection_id === conflict.connection_id && kept_by === conflict.kept_by && moved_from === conflict.moved_from,
    );
    if (!isKnown) this.file.write({ ...state, conflicts: [...state.conflicts, { ...conflict }] });
    return !isKnown;
  }

  /** Completes claims with what the runtime lists. What a claim says already stays. */
  describe(listed: readonly Required<Pick<ConnectionClaim, "connection_id" | "service" | "connection_name">>[]): void {
    const byId = new Map(listed.map((row) => [row.connection_id, row]));
    const { claims } = this.file.read();
    // Rows for connections without a claim are passed over, since a listing alone doesn't tell the
    // owner.
    const filled = claims.map((claim) => fill(claim, byId.get(claim.connection_id)));
    // fill hands back the same object when it has nothing to add, so comparing identity is enough
    // to spare a needless write. A fill that always copied would cause a write on each call.
    if (filled.some((claim, index) => claim !== claims[index])) this.storeClaims(filled);
  }

  release(connection_id: string): void {
    // An unknown id writes nothing.
    if (this.claimOf(connection_id)) this.storeClaims(this.others(connection_id));
  }

  /** The brand's connections that the runtime no longer lists. */
  retiredOf(workspace_id: string, live: ReadonlySet<string>): ConnectionClaim[] {
    // An empty live set makes every claim of the brand count as retired, so a failed listing must
    // not be passed as an empty one.
    return this.file
      .read()
      .claims.filter((claim) => claim.workspace_id === workspace_id && !live.has(claim.connection_id));
  }

  private claimOf(connection_id: string): ConnectionClaim | undefined {
    return this.file.read().claims.find((claim) => claim.connection_id === connection_id);
  }

  private others(connection_id: string): ConnectionClaim[] {
    return this.file.read().claims.filter((claim) => claim.connection_id !== connection_id);
  }

  private storeClaims(claims: ConnectionClaim[]): void {
    this.file.write({ ...this.file.read(), claims });
  }
}

function fill(claim: ConnectionClaim, listed: Partial<ConnectionClaim> | undefined): ConnectionClaim {
  if (!listed || (claim.service !== undefined && claim.connection_name !== undefined)) return claim;
  // The claim is spread last so that its values win. A claim with service "a" and no name, listed
  // as service "b" and name "n", ends up with "a" and "n".
  return { ...listed, ...claim };
}
