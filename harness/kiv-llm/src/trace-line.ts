import type { JsonValue } from "@quorvane-ai/kiv-util-values";

/** What happened in a model call, as one record of a trace. */
export interface TraceEvent {
  readonly type: string;
  readonly [member: string]: JsonValue;
}

export interface BoundingState {
  /** True as soon as something was left out. */
  truncated: boolean;
}

export const MAX_STRING_BYTES = 64 * 1024;
export const MAX_EVENT_BYTES = 1024 * 1024;
export const MAX_DEPTH = 32;

/** One line of JSON that fits, with its line end, into `maxEventBytes`. What doesn't fit is left out. */
export function boundJsonLine(
  event: TraceEvent,
  maxStringBytes: number = MAX_STRING_BYTES,
  maxEventBytes: number = MAX_EVENT_BYTES,
): string {
  const limit = maxEventBytes - 1;
  const state: BoundingState = { truncated: false };
  const bounded = boundValue({ ...event }, maxStringBytes, state) as TraceEvent;
  const line = JSON.stringify(state.truncated ? { ...bounded, truncated: true } : bounded);
  if (Buffer.byteLength(line) <= limit) return line;

  const scalars = Object.entries(bounded).filter(([, value]) => typeof value !== "object" || value === null);
  const shortLine = JSON.stringify({ ...Object.fromEntries(scalars), truncated: true });
  return Buffer.byteLength(shortLine) <= limit ? shortLine : JSON.stringify({ type: event.type, truncated: true });
}

/** The value with its long texts cut and its deepest parts left out. */
export function boundValue(value: JsonValue, maxBytes: number, state: BoundingState, depth = 0): JsonValue {
  if (typeof value === "string") return boundText(value, maxBytes, state);
  if (typeof value !== "object" || value === null) return value;
  if (depth >= MAX_DEPTH) {
    state.truncated = true;
    return "[truncated: depth]";
  }
  if (Array.isArray(value)) return value.map((element) => boundValue(element, maxBytes, state, depth + 1));
  const bounded: Record<string, JsonValue> = Object.create(null);
  for (const [key, member] of Object.entries(value)) {
    bounded[boundText(key, maxBytes, state)] = boundValue(member, maxBytes, state, depth + 1);
  }
  return bounded;
}

/** Cuts between characters, never within one. */
function boundText(text: string, maxBytes: number, state: BoundingState): string {
  if (Buffer.byteLength(text) <= maxBytes) return text;
  state.truncated = true;
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(maxBytes));
  return text.slice(0, read);
}
