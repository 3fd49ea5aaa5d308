import type { AutonomyTag } from "./autonomy.ts";
import type { JsonValue } from "./json.ts";

/** Everything that has to be at the moment of applying as it was when the card was decided. */
export interface SnapshotComponents {
  workspace: string;
  connection: string;
  /** The reference key of what is changed or answered. */
  target: string;
  record_version: string;
  recipients: string[];
  final_payload: JsonValue;
  attachments: string[];
  executor_version: string;
  mandate_hash: string;
}

/** The components as they are stored. The payload stands on the card already, and the hash covers it. */
export interface ExecutionSnapshot extends Omit<SnapshotComponents, "final_payload"> {
  hash: string;
}

/** Where the components of a snapshot came from. */
export interface SnapshotProvenance {
  connection_id?: string;
  /** The version of the target that the proposer had read. */
  record_version?: string;
  attachments?: string[];
  mandate_hash?: string;
  change_id?: string;
  autonomy_tag?: AutonomyTag;
}
