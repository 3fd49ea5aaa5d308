/*
 * Checks what an event claims about the surface: its `surfaceOp` and the `sourceEventSeqs` that it
 * cites. The checks come in two stages. `validateSurfaceMetadata` needs the event alone, while
 * `assertSourceEventReferences` can be called again with the shadowed nodes once these are known.
 * Failures throw; an event that doesn't touch the surface gives undefined.
 */
import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import { isCount, isJsonObject } from "@quorvane-ai/kiv-util-values";
import { isOpaqueEvent } from "./event-members.ts";
import { isSurfaceEligibleType, type SurfaceOp, type SurfaceReplacement } from "./event.ts";
import { isStrictlyIncreasing } from "./seq-ranges.ts";
import type { UncheckedEvent } from "./unchecked-event.ts";

const NOTHING_SHADOWED: readonly SessionSeq[] = [];

/** What an event does to the surface: nothing, if it isn't a message event. */
export function surfaceOpOf(event: UncheckedEvent): SurfaceOp | undefined {
  const { type, surfaceOp } = event;
  if (!isSurfaceEligibleType(type)) {
    // Comes before the two refusals below, so an opaque event may carry either field without an
    // error.
    if (isOpaqueEvent(event)) return undefined;
    if (surfaceOp !== undefined) {
      throw new Error(`session event "${type}" is not surface-eligible and cannot carry surfaceOp`);
    }
    if (event.sourceEventSeqs !== undefined) {
      throw new Error(`session event "${type}" is not surface-eligible and cannot carry sourceEventSeqs`);
    }
    return undefined;
  }
  if (surfaceOp === undefined) {
    throw new Error(`session event "${type}" is surface-eligible and requires a surfaceOp marker`);
  }
  if (surfaceOp === "append") return surfaceOp;
  if (!isJsonObject(surfaceOp)) throw new Error(`session event "${type}" carries an invalid surfaceOp`);
  if (!isReplacement(surfaceOp)) throw new Error(`session event "${type}" carries an invalid replace surfaceOp`);
  return surfaceOp;
}

/** Checks what an event says about the surface as far as that needs no other event. */
export function validateSurfaceMetadata(event: UncheckedEvent): SurfaceOp | undefined {
  const op = surfaceOpOf(event);
  if (op === undefined) return undefined;
  // For an event at seq 7, ends up to 6 pass and 7 is refused: an event can't replace itself or a
  // later one.
  if (op !== "append" && (op.startSeq >= event.seq || op.endSeq >= event.seq)) {
    throw new Error(`surface replace at seq ${event.seq}: startSeq and endSeq must reference earlier events`);
  }
  // Which nodes a replacement removes can't be told from the event alone. The empty list limits
  // this call to the form of the sources.
  assertSourceEventReferences(event, NOTHING_SHADOWED);
  return op;
}

/** Checks the sources of a message. A replacement must cite every node that it removes from the surface. */
export function assertSourceEventReferences(event: UncheckedEvent, shadowedSeqs: readonly SessionSeq[]): void {
  const { type, seq, sourceEventSeqs: sources } = event;
  if (sources !== undefined) {
    if (type === "assistant/message") {
      throw new Error("assistant/message embeds its source stream and cannot carry sourceEventSeqs");
    }
    if (!Array.isArray(sources))
      throw new Error(`sourceEventSeqs on event at seq ${seq} must be an array when present`);
    assertEarlierSeqs(type, seq, sources);
  }
  if (shadowedSeqs.length === 0) return;
  // Without sources the set is empty, so every shadowed node counts as missing.
  const cited = new Set(sources as readonly SessionSeq[] | undefined);
  const missing = shadowedSeqs.filter((shadowed) => !cited.has(shadowed));
  if (missing.length > 0) {
    throw new Error(
      `surface replace: sourceEventSeqs must include every shadowed surface node; missing ${missing.join(", ")}`,
    );
  }
}

function assertEarlierSeqs(type: string, seq: number, sources: readonly unknown[]): void {
  if (sources.length === 0) throw new Error("sourceEventSeqs must not be empty");
  // A hole in a list reads as absent, which `every` would skip.
  for (const source of sources) {
    if (isCount(source)) continue;
    throw new Error(`session event "${type}" sourceEventSeqs must densely contain non-negative safe integers`);
  }
  const seqs = sources as readonly number[];
  // Order is free, only repeats are refused: [5, 2] passes, while [5, 2, 5] has 3 entries but 2
  // distinct ones. An increasing list can't repeat a seq, so the set is built only for the others.
  if (!isStrictlyIncreasing(seqs) && new Set(seqs).size < seqs.length) {
    throw new Error("sourceEventSeqs must not contain duplicates");
  }
  const late = seqs.find((source) => source >= seq);
  if (late !== undefined) {
    throw new Error(`sourceEventSeqs must reference earlier events: ${late} >= current seq ${seq}`);
  }
}

/**
 * Looks at the form of the two ends only; how they relate to the event's own seq is checked in
 * `validateSurfaceMetadata`.
 */
function isReplacement(op: object): op is SurfaceReplacement {
  const { startSeq, endSeq } = op as Record<string, unknown>;
  return isCount(startSeq) && isCount(endSeq);
}
