import type { JsonValue } from "./json.ts";
import type { RecordRef } from "./record-ref.ts";

export type EventActorKind = "system" | "agent" | "person";

export interface EventActor {
  kind: EventActorKind;
  /** A person, an assignment, or a component of the system such as "txn" or "plugin:hello". */
  id: string;
  run_id?: string;
}

export interface Correlation {
  trace_id: string;
  run_id?: string;
  work_item_id?: string;
  change_id?: string;
  execution_id?: string;
}

/** One entry of the journal. Each workspace has a hash chain of its own. */
export interface EventEnvelope {
  id: string;
  schema_version: number;
  workspace_id: string;
  /** What happened, as area.verb: "approval.created". */
  type: string;
  at: string;
  actor: EventActor;
  subject?: RecordRef;
  correlation: Correlation;
  payload: JsonValue;
  /** Content that the emitter keeps apart from `payload`. */
  payload_encrypted?: JsonValue;
  /** The stored hash of the workspace's previous event; absent on its first. */
  prev_hash?: string;
}

/** An event as it is handed to the log, which gives it its id and its time. */
export interface EventInput extends Omit<EventEnvelope, "id" | "at"> {
  /** By which its emitter knows it. The log takes an event with the same one once. */
  id?: string;
}
