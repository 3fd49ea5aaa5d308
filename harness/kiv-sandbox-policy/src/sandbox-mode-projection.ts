import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { Schema } from "@quorvane-ai/plaxen";
import { isSandboxMode, SANDBOX_MODES, type SandboxMode } from "./sandbox-mode.ts";

export interface SandboxChoice {
  /** Absent until the session has chosen. */
  readonly mode?: SandboxMode | null | undefined;
}

/** The mode that a session has chosen last. */
export const sandboxModeProjection: ProjectionDefinition<SandboxChoice> = {
  key: "sandboxMode",
  stateVersion: 1,
  stateSchema: Schema.object({ mode: Schema.union(SANDBOX_MODES) }).required(),
  init: () => ({}),
  apply(state, event) {
    if (event.type !== "sandbox/mode") return state;
    // A log may name a mode that only a newer harness knows.
    return { mode: isSandboxMode(event.data.mode) ? event.data.mode : "read-only" };
  },
};
