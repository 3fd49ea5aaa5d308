import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { Schema } from "@quorvane-ai/plaxen";

export interface ApprovalState {
  /** Absent until the session has one of its own. */
  readonly policy?: string | null | undefined;
  readonly turnOpen: boolean;
}

/** What a session's log says about approvals. An event that changes nothing leaves the very same state. */
export const approvalStateDefinition: ProjectionDefinition<ApprovalState> = {
  key: "approval",
  stateVersion: 1,
  stateSchema: Schema.object({ policy: Schema.string(), turnOpen: Schema.boolean().required() }).required(),
  init: () => ({ turnOpen: false }),
  apply(state, event) {
    switch (event.type) {
      case "approval/policy":
        return event.data.policy === state.policy ? state : { ...state, policy: event.data.policy };
      case "turn/start":
        return state.turnOpen ? state : { ...state, turnOpen: true };
      case "turn/end":
        return state.turnOpen ? { ...state, turnOpen: false } : state;
      default:
        return state;
    }
  },
};
