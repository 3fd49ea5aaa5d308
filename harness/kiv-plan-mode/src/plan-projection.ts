import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { Schema } from "@quorvane-ai/plaxen";

export interface PlanState {
  /** The mode that the log recorded last. */
  readonly logged: boolean;
  /** The mode of the latest request. Absent before the first. */
  readonly told?: boolean | null | undefined;
}

/** A header is written only when it changes, which a switch doesn't make it do: the answers mark the other requests. */
const REQUEST_MARKS = new Set(["request/header", "assistant/message", "assistant/attempt"]);

export const planProjection: ProjectionDefinition<PlanState> = {
  key: "plan-mode",
  stateVersion: 1,
  stateSchema: Schema.object({ logged: Schema.boolean().required(), told: Schema.boolean() }).required(),
  init: () => ({ logged: false }),
  apply(state, event) {
    if (event.type === "plan/mode") return { ...state, logged: event.data.active };
    return REQUEST_MARKS.has(event.type) && state.told !== state.logged ? { ...state, told: state.logged } : state;
  },
};
