/*
 * Folds session events into two states for clients: how full the context window is, and how its
 * content divides into system text, tools and messages. Both folds hand the event and the armed
 * claim to `foldSurfaceProjection`, and add the delta it returns to a running surface total. The
 * pressure fold corrects its estimate with the provider's counts, while the breakdown stays an
 * estimate. A breakdown that comes out deeply equal is reused, so its view keeps its identity.
 */
import { isSurfaceEvent, type SessionEvent, type SessionSeq } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { deepEqualJson, isCount } from "@quorvane-ai/kiv-util-values";
import { type Claim, foldSurfaceProjection, isClaim } from "./claim.ts";
import { estimateSystemMessage, estimateToolsTokens } from "./estimate.ts";
import { listOf, optional, schemaOf, shape } from "./stored-form.ts";
import { reportedUsage, usagePressure } from "./usage-unit.ts";

/** How full the context window is, for clients. */
export interface ContextPressure {
  readonly usedTokens: number;
  readonly contextWindow?: number;
}

/** What fills it, by estimate. */
export interface ContextBreakdown {
  readonly systemTokens: number;
  readonly toolsTokens: number;
  readonly messageTokens: number;
}

interface PressureState {
  /**
   * A running sum of estimated deltas, not held at 0 as the breakdown's is. What counts is its
   * distance from the sample, not its level, so the schema admits a negative value.
   */
  readonly surfaceTokens: number;
  /** What the provider counted when the surface was estimated at `sampledSurfaceTokens`. */
  readonly pressureTokens: number;
  readonly sampledSurfaceTokens: number;
  readonly contextWindow?: number;
  readonly claim?: Claim;
}

interface SystemNode {
  readonly seq: SessionSeq;
  readonly tokens: number;
}

interface BreakdownState {
  readonly surfaceTokens: number;
  readonly systems: readonly SystemNode[];
  readonly breakdown: ContextBreakdown;
  /**
   * `systemSeqs` are the system nodes inside the claimed span. A replacement names just the two
   * ends of its span, so those in between must be noted when the claim arrives.
   */
  readonly claim?: Claim & { readonly systemSeqs: readonly SessionSeq[] };
}

const isBreakdown = shape({ systemTokens: isCount, toolsTokens: isCount, messageTokens: isCount });

export const contextPressureUnit: ProjectionDefinition<PressureState, ContextPressure> = {
  key: "context-pressure",
  stateVersion: 1,
  stateSchema: schemaOf(
    "context pressure",
    shape({
      surfaceTokens: Number.isSafeInteger,
      pressureTokens: isCount,
      sampledSurfaceTokens: Number.isSafeInteger,
      contextWindow: optional(isCount),
      claim: optional(isClaim),
    }),
  ),
  init: () => ({ surfaceTokens: 0, pressureTokens: 0, sampledSurfaceTokens: 0 }),
  apply: foldPressure,
  wire: {
    // The provider's count plus the growth since its sample. With 1000 counted at a surface of 100
    // and 190 now, it gives 1090. Before a first count both samples are 0, which leaves the plain
    // estimate.
    view: ({ surfaceTokens, pressureTokens, sampledSurfaceTokens, contextWindow }) => ({
      usedTokens: Math.max(0, pressureTokens + surfaceTokens - sampledSurfaceTokens),
      ...(contextWindow !== undefined && { contextWindow }),
    }),
    viewSchema: schemaOf("context pressure", shape({ usedTokens: isCount, contextWindow: optional(isCount) })),
    summary: false,
  },
};

export const contextBreakdownUnit: ProjectionDefinition<BreakdownState, ContextBreakdown> = {
  key: "context-breakdown",
  stateVersion: 1,
  stateSchema: schemaOf(
    "context breakdown",
    shape({
      surfaceTokens: isCount,
      systems: listOf(shape({ seq: isCount, tokens: isCount })),
      breakdown: isBreakdown,
      claim: optional((claim) => isClaim(claim) && shape({ systemSeqs: listOf(isCount) })(claim)),
    }),
  ),
  init: () => ({ surfaceTokens: 0, systems: [], breakdown: { systemTokens: 0, toolsTokens: 0, messageTokens: 0 } }),
  apply: foldBreakdown,
  wire: { view: ({ breakdown }) => breakdown, viewSchema: schemaOf("context breakdown", isBreakdown), summary: false },
};

function foldPressure(state: PressureState, event: SessionEvent): PressureState {
  const { deltaTokens, claim } = foldSurfaceProjection(state.claim, event);
  // A new request context replaces the window even when it names none, so the window of an earlier
  // route doesn't linger.
  const contextWindow = event.type === "request/context" ? event.data.contextWindow : state.contextWindow;
  const usage = reportedUsage(event);
  // The sample is the surface before this event. An answer that carries a usage is therefore
  // itself growth since the sample, which stands in for its output tokens.
  const next: PressureState = {
    surfaceTokens: state.surfaceTokens + deltaTokens,
    pressureTokens: usage === undefined ? state.pressureTokens : usagePressure(usage),
    sampledSurfaceTokens: usage === undefined ? state.sampledSurfaceTokens : state.surfaceTokens,
    ...(contextWindow !== undefined && { contextWindow }),
    ...(claim && { claim }),
  };
  return unlessEqual(state, next);
}

function foldBreakdown(state: BreakdownState, event: SessionEvent): BreakdownState {
  // The claim is split off so that the returns below drop it unless they put one back: it holds
  // for the very next event.
  const { claim: armed, ...unclaimed } = state;
  const { deltaTokens, claim } = foldSurfaceProjection(armed, event);
  // A claim changes no totals yet. It waits, with the system nodes it covers, for the replacement
  // that follows.
  if (claim !== undefined && "shadowedSeqs" in event.data) {
    const shadowed = new Set(event.data.shadowedSeqs);
    const systemSeqs = state.systems.map(({ seq }) => seq).filter((seq) => shadowed.has(seq));
    return { ...state, claim: { ...claim, systemSeqs } };
  }
  if (event.type === "request/header") {
    const toolsTokens = estimateToolsTokens(event.data.header);
    return { ...unclaimed, breakdown: unlessEqual(state.breakdown, { ...state.breakdown, toolsTokens }) };
  }
  if (!isSurfaceEvent(event)) return armed === undefined ? state : unclaimed;

  const systems = placeSurfaceEvent(state.systems, event, armed?.systemSeqs ?? []);
  const surfaceTokens = Math.max(0, state.surfaceTokens + deltaTokens);
  // Empty system messages count 0 and are passed over. Earlier system texts still on the surface
  // fall under messages: texts of 120 and 30 with 100 of conversation give 30 system and 220
  // message tokens.
  const systemTokens = systems.findLast(({ tokens }) => tokens > 0)?.tokens ?? 0;
  const breakdown = { ...state.breakdown, systemTokens, messageTokens: Math.max(0, surfaceTokens - systemTokens) };
  return { surfaceTokens, systems, breakdown: unlessEqual(state.breakdown, breakdown) };
}

/** The system nodes after a surface event. One that rewrites another takes its place. */
function placeSurfaceEvent(
  systems: readonly SystemNode[],
  event: SessionEvent,
  claimedSeqs: readonly SessionSeq[],
): readonly SystemNode[] {
  const { surfaceOp } = event;
  const joining =
    event.type === "system/message" ? [{ seq: event.seq, tokens: estimateSystemMessage(event.data.message) }] : [];
  // An append that brings no system message returns the same array.
  if (typeof surfaceOp !== "object") return joining.length === 0 ? systems : [...systems, ...joining];
  const leaving = new Set([...claimedSeqs, surfaceOp.startSeq, surfaceOp.endSeq]);
  const staying = systems.filter(({ seq }) => !leaving.has(seq));
  const place = systems.findIndex(({ seq }) => leaving.has(seq));
  // No staying node before `place` was removed, so the index holds in the shorter list too: if the
  // second of three leaves, the new one lands between the other two.
  return staying.toSpliced(place < 0 ? staying.length : place, 0, ...joining);
}

/** Readers tell a change by identity. */
function unlessEqual<Value>(previous: Value, next: Value): Value {
  return deepEqualJson(previous, next) ? previous : next;
}
