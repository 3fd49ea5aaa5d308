import { deriveEventMessage, isSurfaceEvent, type SessionEvent, type SessionSeq } from "@quorvane-ai/kiv-session";
import { isCount } from "@quorvane-ai/kiv-util-values";
import { estimateMessage } from "./estimate.ts";
import { shape } from "./stored-form.ts";

/**
 * The price of the nodes that a compaction is about to replace. With it a total follows the surface without keeping the
 * price of each node. It holds for the very next event only.
 */
export interface Claim {
  readonly start: SessionSeq;
  readonly end: SessionSeq;
  readonly tokens: number;
}

export const isClaim = shape({ start: isCount, end: isCount, tokens: isCount });

/** By how much an event changes the surface's total, and the claim that it arms. */
export function foldSurfaceProjection(
  claim: Claim | undefined,
  event: SessionEvent,
): { readonly deltaTokens: number; readonly claim?: Claim } {
  if (event.type === "compaction/summary" || event.type === "compaction/prune") {
    const { shadowedRange, shadowedTokenCount } = event.data;
    return {
      deltaTokens: 0,
      claim: { start: shadowedRange.start, end: shadowedRange.end, tokens: shadowedTokenCount },
    };
  }
  if (!isSurfaceEvent(event)) return { deltaTokens: 0 };
  if (event.surfaceOp === "append") return { deltaTokens: tokensOf(event) };
  if (claim === undefined) return { deltaTokens: 0 };
  const { startSeq, endSeq } = event.surfaceOp;
  if (startSeq !== claim.start || endSeq !== claim.end) {
    throw new Error(
      `token surface: replace at seq ${event.seq} over range ${startSeq}-${endSeq} has no adjacent shadow price (armed claim covers ${claim.start}-${claim.end})`,
    );
  }
  return { deltaTokens: tokensOf(event) - claim.tokens };
}

function tokensOf(event: SessionEvent): number {
  const message = deriveEventMessage(event);
  return message === null ? 0 : estimateMessage(message);
}
