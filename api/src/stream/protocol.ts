/*
 * Holds what both ends of the event stream agree on: path, subprotocols, frame shapes and limits.
 * The upgrade code reads the offered subprotocols here, and the session turns each event into a
 * summary frame. The functions are pure and keep no state.
 */
import type { EventEnvelope, RecordRef } from "@plenvaro/contracts";
import type { GatewayOptions } from "../gateway/gateway-deps.ts";

export const WS_PATH = "/v1/ws";
export const WS_SUBPROTOCOL = "plenvaro.v1";
/** A browser can't set headers on an upgrade, so a token travels as a second subprotocol. */
export const WS_BEARER_PREFIX = "plenvaro.bearer.";

export const FRAME_KINDS = ["TEXT", "TOOL_CALL", "STATE", "CUSTOM", "CONTROL"] as const;

const STATE_PREFIXES = ["run.", "approval.", "change.", "schedule.", "workflow.", "todo.", "matter."];
/**
 * "halt." stands apart from the state prefixes because a subscriber gets all halt events by
 * default, while only "halt.changed" is framed as STATE.
 */
export const WS_DEFAULT_PREFIXES: readonly string[] = ["text.", "tool.", ...STATE_PREFIXES, "halt."];

export interface StreamOptions {
  /** For each connection. */
  maxFramesPerSecond: number;
  /** The most events that one poll reads. */
  batch: number;
  pollIntervalMs: number;
}

/** Says that something happened. A client that wants the event itself fetches it. */
export interface SummaryFrame {
  type: Exclude<(typeof FRAME_KINDS)[number], "CONTROL">;
  id: string;
  name: string;
  at: string;
  subject?: RecordRef;
  run_id?: string;
  trace_id: string;
}

export type ControlFrame =
  | { type: "CONTROL"; name: "pong" }
  | { type: "CONTROL"; name: "dropped"; count: number; hint: "refetch" }
  | { type: "CONTROL"; name: "error"; code: string; message: string };

export function streamOptionsOf({ stream }: GatewayOptions): StreamOptions {
  // The gateway's options come last and win one by one: `{ batch: 2 }` still leaves 100 frames a
  // second and 200 ms.
  return { maxFramesPerSecond: 100, batch: 500, pollIntervalMs: 200, ...stream };
}

export function summaryFrameOf({ id, type, at, subject, actor, correlation }: EventEnvelope): SummaryFrame {
  // The correlation's run wins over the actor's. With neither, the frame has no `run_id` key at
  // all.
  const run_id = correlation.run_id ?? actor.run_id;
  return {
    type: frameKindOf(type),
    id,
    name: type,
    at,
    ...(subject && { subject: { type: subject.type, id: subject.id } }),
    ...(run_id !== undefined && { run_id }),
    trace_id: correlation.trace_id,
  };
}

function frameKindOf(type: string): SummaryFrame["type"] {
  if (type === "text.delta") return "TEXT";
  if (type.startsWith("tool.")) return "TOOL_CALL";
  // So "text.delta" is TEXT, but another "text." type ends up here as CUSTOM, as does
  // "halt.other".
  return type === "halt.changed" || STATE_PREFIXES.some((prefix) => type.startsWith(prefix)) ? "STATE" : "CUSTOM";
}

/** Reads `Sec-WebSocket-Protocol`. */
export function parseSubprotocols(header: string | undefined): { token?: string; accept?: string } {
  const entries = (header ?? "").split(",").map((entry) => entry.trim());
  const token = entries.find((entry) => entry.startsWith(WS_BEARER_PREFIX))?.slice(WS_BEARER_PREFIX.length);
  // An entry with the bare prefix yields an empty token, which is left out as if none was offered.
  // The order of entries doesn't matter.
  return { ...(token && { token }), ...(entries.includes(WS_SUBPROTOCOL) && { accept: WS_SUBPROTOCOL }) };
}
