import type { SessionLogOffset } from "@quorvane-ai/kiv-brand";
import type { SessionEvent, SessionHeader } from "@quorvane-ai/kiv-session";

/** Answers with the checked value, or throws. */
export interface ValueSchema<Value> {
  parse(value: unknown): Value;
}

/**
 * Folds the events of a session into a small state. States and views are lossless JSON, and nobody changes them: `apply`
 * makes a new state, or answers with the very same one when the event changes nothing.
 */
export interface ProjectionDefinition<State, View = unknown> {
  /** Its name in snapshots, checkpoints and announcements. */
  readonly key: string;
  /** Goes up with each change of the state's form or meaning: stored states of another version are folded anew. */
  readonly stateVersion: number;
  /** Checks states that were stored. */
  readonly stateSchema: ValueSchema<State>;
  /** The state before the first event. The first `inheritedEventCount` events are another session's. */
  init(header: SessionHeader, inheritedEventCount: SessionLogOffset): State;
  apply(state: State, event: SessionEvent): State;
  /** What clients see. Without it, the state stays in the host. */
  readonly wire?: ProjectionWire<State, View>;
}

export interface ProjectionWire<State, View> {
  view(state: State): View;
  readonly viewSchema: ValueSchema<View>;
  /** False keeps the view out of session lists. */
  readonly summary?: boolean;
}
