/*
 * Converts events between a module's input, the envelope and the flat table row. buildEnvelope
 * checks an input and joins it with its stamp, insertParams flattens the envelope and appends a
 * hash over the other values, and toEnvelope goes back from a stored row. eventHash computes that
 * hash again from a row, so the order and the format of the values have to agree on both sides. As
 * prev_hash is among the hashed values, an event's hash also depends on the event before it.
 */
import { hash } from "node:crypto";
import {
  canonicalJson,
  type EventActorKind,
  type EventEnvelope,
  type EventInput,
  type JsonValue,
} from "@plenvaro/contracts";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { invalidInput } from "./kernel-error.ts";

export const EVENT_SCHEMA_VERSION = 1;

/** The columns of the table, in the order in which a row is written. */
export const EVENT_COLUMNS = [
  "id",
  "schema_version",
  "workspace_id",
  "type",
  "at",
  "actor_kind",
  "actor_id",
  "actor_run_id",
  "subject_type",
  "subject_id",
  "trace_id",
  "run_id",
  "work_item_id",
  "change_id",
  "execution_id",
  "payload",
  "payload_encrypted",
  "prev_hash",
  "hash",
] as const;

type EventColumn = (typeof EVENT_COLUMNS)[number];
/**
 * These columns hold null where the envelope leaves the member out. payload is not among them,
 * since a missing payload is stored as JSON null, which is a text.
 */
type OptionalColumn =
  | "actor_run_id"
  | "subject_type"
  | "subject_id"
  | "run_id"
  | "work_item_id"
  | "change_id"
  | "execution_id"
  | "payload_encrypted"
  | "prev_hash";

export type EventRow = Record<Exclude<EventColumn, OptionalColumn | "schema_version">, string> &
  Record<OptionalColumn, string | null> & { schema_version: number };

/**
 * What the input does not bring along. Without a prev_hash, as for the first event of a workspace,
 * the envelope omits the member and the column becomes null.
 */
export interface EventStamp {
  id: string;
  at: string;
  /** The stored hash of the workspace's last event. */
  prev_hash: string | undefined;
}

/** Refuses what has no place in the log. Events come from every module, and from outside the type checker's sight. */
export function assertEventInput(input: EventInput): void {
  requireText(input.workspace_id, "workspace_id");
  requireText(input.type, "type");
  if (!isRecord(input.actor)) throw invalidInput("event requires an actor");
  requireText(input.actor.id, "actor.id");
  if (!isRecord(input.correlation)) throw invalidInput("event requires a correlation");
  requireText(input.correlation.trace_id, "correlation.trace_id");
}

export function requireText(value: unknown, member: string): string {
  if (typeof value === "string" && value !== "") return value;
  throw invalidInput(`${member} must be a non-empty text`);
}

export function buildEnvelope(input: EventInput, { id, at, prev_hash }: EventStamp): EventEnvelope {
  assertEventInput(input);
  const { workspace_id, type, actor, subject, correlation, payload, payload_encrypted } = input;
  return {
    id,
    schema_version: EVENT_SCHEMA_VERSION,
    workspace_id,
    type,
    at,
    actor,
    ...(subject && { subject }),
    correlation,
    payload: payload ?? null,
    ...(payload_encrypted !== undefined && { payload_encrypted }),
    ...(prev_hash !== undefined && { prev_hash }),
  };
}

/** The values of the event's row, in the order of the columns. */
export function insertParams(event: EventEnvelope): (string | number | null)[] {
  const { actor, subject, correlation, payload_encrypted } = event;
  // Follows EVENT_COLUMNS from workspace_id to prev_hash. Moving an entry here alone would put
  // values under the wrong columns and break the match with eventHash.
  const texts = [
    event.workspace_id,
    event.type,
    event.at,
    actor.kind,
    actor.id,
    actor.run_id ?? null,
    subject?.type ?? null,
    subject?.id ?? null,
    correlation.trace_id,
    correlation.run_id ?? null,
    correlation.work_item_id ?? null,
    correlation.change_id ?? null,
    correlation.execution_id ?? null,
    canonicalJson(event.payload),
    payload_encrypted === undefined ? null : canonicalJson(payload_encrypted),
    event.prev_hash ?? null,
  ].map(storable);
  // The version stays a number, because 1 and "1" differ in the hashed JSON. The hash is taken
  // before it is appended, so it does not cover itself.
  const values = [event.id, event.schema_version, ...texts];
  return [...values, hashOf(values)];
}

/** The database would turn a number into text and replace half an emoji: the hash would no longer fit what it keeps. */
function storable(text: string | null): string | null {
  if (text === null) return null;
  if (typeof text !== "string") throw invalidInput(`an event names its members by texts, not by ${typeof text}s`);
  // A lone surrogate becomes U+FFFD before the hash is taken; whole pairs stay as they are.
  return text.toWellFormed();
}

/** The hash that the row has to have. */
export function eventHash(row: EventRow): string {
  // Drops the last column, the hash itself, which leaves the same 18 values that insertParams
  // digests.
  return hashOf(EVENT_COLUMNS.slice(0, -1).map((column) => row[column]));
}

function hashOf(values: (string | number | null)[]): string {
  // JSON keeps the borders between values: ["ab","c"] and ["a","bc"] give different digests, as do
  // null and "null". Another form here would no longer fit the hashes already stored.
  return hash("sha256", JSON.stringify(values));
}

export function toEnvelope(row: EventRow): EventEnvelope {
  // A subject comes back only when both of its columns are filled.
  const { subject_type, subject_id, payload_encrypted } = row;
  return {
    id: row.id,
    schema_version: row.schema_version,
    workspace_id: row.workspace_id,
    type: row.type,
    at: row.at,
    actor: { kind: row.actor_kind as EventActorKind, id: row.actor_id, ...present({ run_id: row.actor_run_id }) },
    ...(subject_type !== null && subject_id !== null && { subject: { type: subject_type, id: subject_id } }),
    correlation: {
      trace_id: row.trace_id,
      ...present({
        run_id: row.run_id,
        work_item_id: row.work_item_id,
        change_id: row.change_id,
        execution_id: row.execution_id,
      }),
    },
    payload: JSON.parse(row.payload) as JsonValue,
    ...(payload_encrypted !== null && { payload_encrypted: JSON.parse(payload_encrypted) as JsonValue }),
    ...present({ prev_hash: row.prev_hash }),
  };
}

/**
 * Turns a null column into an absent member, the form that buildEnvelope gives to a missing
 * prev_hash.
 */
function present<Member extends string>(members: Record<Member, string | null>): { [Name in Member]?: string } {
  const found: { [Name in Member]?: string } = {};
  for (const name in members) {
    const value = members[name];
    if (value !== null) found[name] = value;
  }
  return found;
}
