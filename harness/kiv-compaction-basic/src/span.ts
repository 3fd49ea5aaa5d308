/*
 * Turns a selected span into the input of a summary call, and checks after that call that the span
 * may still be replaced. Preparing takes a snapshot of the seqs and measured nodes; the later
 * check finds the span again by its first and last seq and compares it with that snapshot. A
 * mismatch is thrown as a SurfaceChangedError, which manual compaction reports as changed history.
 */
import { isDeepStrictEqual } from "node:util";
import { hasSystemHead, SurfaceChangedError } from "@quorvane-ai/kiv-compaction";
import type { ModelMessage, ToolDeclaration } from "@quorvane-ai/kiv-llm";
import type { Session } from "@quorvane-ai/kiv-session";
import type { MeasuredNode, TokenMeter } from "@quorvane-ai/kiv-token-meter";
import { type Selection, validateSurfaceRegion } from "./selection.ts";

/** The span as the model saw it. With the same tools and system prompt before it, the provider's cache still serves. */
export interface SummarizationInput {
  readonly tools?: readonly ToolDeclaration[];
  readonly messages: readonly ModelMessage[];
}

export interface PreparedCompaction extends Selection {
  readonly selectedNodes: readonly MeasuredNode[];
  readonly shadowedTokenCount: number;
  readonly shadowedRouteTokenCount: number;
  readonly input: SummarizationInput;
}

type Meter = Pick<TokenMeter, "measure">;

export function prepareCompaction(meter: Meter, session: Session, selection: Selection): PreparedCompaction {
  const selectedNodes = measureSpan(meter, session, selection);
  const seqs = selectedNodes.map(({ seq }) => seq);
  // The slice is taken by position, so a surface that was altered since the selection can yield
  // other seqs here.
  if (!isDeepStrictEqual(seqs, selection.shadowedSeqs)) {
    throw new SurfaceChangedError("compaction: selected surface changed before summarization began");
  }
  // The system head stands outside the selection and is put before it here. A span that began with
  // the head would send it twice.
  const head = session.surface.nodes.slice(0, hasSystemHead(session) ? 1 : 0);
  const messages = [...head, ...seqs].flatMap((seq) => {
    const event = session.eventAt(seq);
    return (event && session.deriveEventMessage(event)) ?? [];
  });
  const tools = session.requestHeader()?.tools;
  return {
    ...selection,
    selectedNodes,
    shadowedTokenCount: selectedNodes.reduce((sum, node) => sum + node.heuristicTokens, 0),
    shadowedRouteTokenCount: selectedNodes.reduce((sum, node) => sum + node.tokens, 0),
    input: { ...(tools && { tools }), messages },
  };
}

/** The session takes events while the summary is written. The span isn't locked for that time, but compared after it. */
export function assertSelectedSpanStable(meter: Meter, session: Session, prepared: PreparedCompaction): void {
  // Positions are looked up afresh: a change before the span may move it, say from 3–5 to 2–4, and
  // that alone is no fault.
  let current: Selection;
  try {
    current = validateSurfaceRegion(session, prepared.start, prepared.end);
  } catch (cause) {
    throw new SurfaceChangedError("compaction: the selected span is no longer a valid replacement target", { cause });
  }
  if (!isDeepStrictEqual(current.shadowedSeqs, prepared.shadowedSeqs)) {
    throw new SurfaceChangedError("compaction: the selected span changed during summarization");
  }
  // Equal seqs aren't enough: a node that keeps its seq but measures differently counts as
  // changed.
  if (!isDeepStrictEqual(measureSpan(meter, session, current), prepared.selectedNodes)) {
    throw new SurfaceChangedError("compaction: the selected span was rewritten during summarization");
  }
}

/**
 * `endIdx` is inclusive: 1 to 3 becomes slice(1, 4), three nodes.
 */
function measureSpan(meter: Meter, session: Session, { startIdx, endIdx }: Selection): MeasuredNode[] {
  return meter.measure(session).nodes.slice(startIdx, endIdx + 1);
}
