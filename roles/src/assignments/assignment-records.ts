import type { Store, StoredRecords } from "@plenvaro/core";
import { deepFreeze } from "@quorvane-ai/kiv-util-values";
import type { Assignment, AssignmentFilter } from "./assignment.ts";

type Columns = { workspace_id: string; person_id: string; role_id: string; revoked_at: string | null };

/**
 * The stored assignments. Every request asks for one, so a live one is read from the file only once. That holds as long
 * as nobody else writes the table.
 */
export class AssignmentRecords {
  private readonly store: Store;
  private readonly records: StoredRecords<Assignment, Columns>;
  private readonly live = new Map<string, Assignment>();

  constructor(store: Store) {
    this.store = store;
    this.records = store.records("assignments", ({ workspace_id, person_id, role_id, revoked_at }: Assignment) => ({
      workspace_id,
      person_id,
      role_id,
      revoked_at: revoked_at ?? null,
    }));
  }

  /** Frozen, since all callers share it. */
  get(id: string): Assignment | undefined {
    const known = this.live.get(id);
    if (known) return known;
    const stored = deepFreeze(this.records.get(id));
    // What is read inside a transaction may yet be rolled back.
    if (stored && stored.revoked_at === undefined && !this.store.database.isTransaction) this.live.set(id, stored);
    return stored;
  }

  put(assignment: Assignment): void {
    this.records.put(assignment);
    this.live.delete(assignment.id);
  }

  /** All of them or none. */
  putAll(assignments: readonly Assignment[]): void {
    this.store.transaction(() => assignments.forEach((assignment) => this.put(assignment)));
  }

  /** Oldest first. */
  list({ person_id, role_id, workspace_id, include_revoked }: AssignmentFilter): Assignment[] {
    return this.records.list({ person_id, role_id, workspace_id, revoked_at: include_revoked ? undefined : null });
  }
}
