import type { RecordRef } from "@plenvaro/contracts";
import type { Handoff } from "./handoff.ts";

/** "waiting": for a person. */
export type MatterStatus = "open" | "waiting" | "closed";

/** "user": a person edited it. "ai": made after the first turn. "brief": taken from the brief. */
export type TitleSource = "user" | "ai" | "brief";

/** A unit of work, with its context. What happened in it is its timeline. */
export interface Matter {
  id: string;
  workspace_id: string;
  /** "conversation" with somebody outside, "project", or a word of whoever opened it. */
  kind: string;
  status: MatterStatus;
  title: string;
  title_source: TitleSource;
  /** Where it was opened from. */
  entry?: "role" | "position";
  role_id?: string;
  /** The assignment that works it. */
  position_id?: string;
  /** The position that it is filed under. */
  position_template_id?: string;
  goal_id?: string;
  /** While it is still a question asked in a position. A quick one stays out of every list. */
  ask?: { at: string; quick?: boolean };
  context: MatterContext;
  /** The latest one. */
  handoff?: Handoff;
  archived_at?: string;
  /** Absent where the brand's default holds. */
  model?: string;
  /** Only together with `model`. */
  model_effort?: string;
  created_at: string;
  updated_at: string;
}

export interface MatterContext {
  /** Where the matter stands, rewritten after each run. */
  summary: string;
  /** Orders the lists, and tells when the matter is idle. */
  last_activity: string;
  /** In order of joining. */
  participants: string[];
  /** In order of pinning. */
  pinned: RecordRef[];
  /** The agent conversation that the latest run used. */
  session_ref?: string;
}
