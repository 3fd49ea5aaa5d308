import type { JsonValue } from "./json.ts";

/** What a role may do for one action without a person deciding. */
export interface Mandate {
  caps: Record<string, JsonValue>;
  per_change_limits?: PerChangeLimits;
  window?: MandateWindow;
}

export interface PerChangeLimits {
  /** The most items that one change may touch. */
  max_items?: number;
  /** A change may not touch a field of a target again. */
  no_repeat_target_field?: boolean;
  [limit: string]: JsonValue | undefined;
}

export interface MandateWindow {
  max_count: number;
  /** How far back actions count. One day when nothing is said. */
  days?: number;
  [member: string]: JsonValue | undefined;
}

/** Whether a proposal stayed inside its mandate, and the caps it went over. */
export interface MandateCheck {
  within: boolean;
  caps_hit: string[];
}

/**
 * The mandate in force. The workspace's policy overrules what the role says, in either direction; an assignment can
 * only narrow what these two allow.
 */
export function resolveMandate(role: Mandate, policy?: Partial<Mandate>, assignment?: Partial<Mandate>): Mandate {
  const merged: Mandate = { caps: { ...role.caps, ...policy?.caps } };
  if (role.per_change_limits || policy?.per_change_limits) {
    merged.per_change_limits = { ...role.per_change_limits, ...policy?.per_change_limits };
  }
  const window = policy?.window ?? role.window;
  if (window) merged.window = window;
  return structuredClone(assignment ? narrowed(merged, assignment) : merged);
}

function narrowed(mandate: Mandate, assignment: Partial<Mandate>): Mandate {
  const caps = { ...mandate.caps };
  for (const [name, value] of Object.entries(assignment.caps ?? {})) {
    caps[name] = tighter(Object.hasOwn(caps, name) ? caps[name] : undefined, value);
  }
  const result: Mandate = { ...mandate, caps };
  const window = assignment.window;
  if (window && (!mandate.window || window.max_count < mandate.window.max_count)) result.window = window;
  const limits = assignment.per_change_limits;
  if (limits) {
    result.per_change_limits = { ...mandate.per_change_limits };
    if (limits.max_items !== undefined) {
      result.per_change_limits.max_items = Math.min(mandate.per_change_limits?.max_items ?? Infinity, limits.max_items);
    }
    if (limits.no_repeat_target_field === true) result.per_change_limits.no_repeat_target_field = true;
  }
  return result;
}

/** The stricter of a cap and an assignment's value for it. A value of another kind changes nothing. */
export function tighter(current: JsonValue | undefined, next: JsonValue): JsonValue {
  if (current === undefined) return next;
  if (typeof current === "number" && typeof next === "number") return Math.min(current, next);
  if (typeof current === "boolean" && typeof next === "boolean") return current || next;
  if (Array.isArray(current) && Array.isArray(next)) return current.filter((member) => next.includes(member));
  return current;
}

/** Stands among the caps hit for an action that a person must always decide. It is no limit that was passed. */
export const HARD_CEILING_RULE = "hard_ceiling";
