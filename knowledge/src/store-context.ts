import { randomBytes } from "node:crypto";
import type { JsonObject } from "@plenvaro/contracts";
import type { Clock, SyncDb } from "@plenvaro/core";

/** Its payload holds ids, states and counts, and never a word of what the brand knows. */
export interface KnowledgeEvent {
  type: string;
  workspace_id: string;
  at: string;
  payload: JsonObject;
}

/** What the stores of one brand share. The database holds every brand, so each of their queries names this one. */
export interface StoreContext {
  db: SyncDb;
  clock: Clock;
  workspace_id: string;
  announce(type: string, payload: JsonObject): void;
}

export function newId(prefix: string): string {
  return `${prefix}_${randomBytes(12).toString("hex")}`;
}

type Present<Columns> = { [Name in keyof Columns]?: NonNullable<Columns[Name]> };

/** The columns that aren't NULL, as the optional members of a record. */
export function present<Columns extends Record<string, unknown>>(columns: Columns): Present<Columns> {
  const members: Record<string, unknown> = {};
  for (const name in columns) if (columns[name] !== null && columns[name] !== undefined) members[name] = columns[name];
  return members as Present<Columns>;
}
