/*
 * Folds a child's log into the time that it has spent in turns. Until a descriptor comes, a turn's
 * start is only remembered; the descriptor then sets the total to zero and makes an open turn the
 * active one. Each turn's end moves the active span into the settled total.
 */
import type { SessionEvent } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { isRecord } from "@quorvane-ai/kiv-util-values";

/** A child has worked for `settledMs`, and for as long as `active` spans. Turns that it inherited don't count. */
export interface SubagentTiming {
  readonly descriptorSeen: boolean;
  /** The start of a turn that counts if the descriptor comes before its end. */
  readonly pendingTurnStart?: number;
  /**
   * Both are event times: the turn's start, and the latest event seen in it.
   */
  readonly active?: { readonly since: number; readonly through: number };
  readonly settledMs: number;
  readonly lastTurnCompleted?: boolean;
}

export const subagentTimingProjectionDefinition: ProjectionDefinition<SubagentTiming, SubagentTiming | null> = {
  key: "subagentTiming",
  stateVersion: 1,
  stateSchema: { parse: parseTiming },
  init: () => ({ descriptorSeen: false, settledMs: 0 }),
  apply: foldTiming,
  wire: {
    // Sessions without a descriptor aren't children, so they show null instead of a zero time.
    view: (state) => (state.descriptorSeen ? state : null),
    viewSchema: { parse: (value) => (value === null ? null : parseTiming(value)) },
  },
};

function foldTiming(state: SubagentTiming, event: SessionEvent): SubagentTiming {
  const { descriptorSeen, settledMs, active, pendingTurnStart } = state;
  const { time } = event;
  switch (event.type) {
    case "turn/start":
      return descriptorSeen
        ? { descriptorSeen, settledMs, active: { since: time, through: time } }
        : { descriptorSeen, settledMs, pendingTurnStart: time };
    case "subagent/descriptor": {
      // A turn that starts at 100, with the descriptor at 130 and its end at 160, counts in full:
      // 60 ms.
      const since = active?.since ?? pendingTurnStart;
      return { descriptorSeen: true, settledMs: 0, ...(since !== undefined && { active: { since, through: time } }) };
    }
    case "turn/end":
      // A turn that ended before the descriptor leaves no trace but the cleared start.
      if (active === undefined) return pendingTurnStart === undefined ? state : { descriptorSeen, settledMs };
      // Event times can run backwards when the clock is set, and the total must not shrink then.
      return {
        descriptorSeen,
        settledMs: settledMs + Math.max(0, time - active.since),
        lastTurnCompleted: event.data.reason.kind === "completed",
      };
    default:
      return active === undefined ? state : { ...state, active: { since: active.since, through: time } };
  }
}

function parseTiming(value: unknown): SubagentTiming {
  if (isRecord(value) && typeof value.descriptorSeen === "boolean" && typeof value.settledMs === "number") {
    return value as unknown as SubagentTiming;
  }
  throw new TypeError("stored subagent timing is malformed");
}
