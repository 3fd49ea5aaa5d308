import type { RequestError } from "@quorvane-ai/kiv-agent";
import type { SummaryError } from "@quorvane-ai/kiv-compaction";
import { IMAGE_OFFLOAD_REQUIRED_CODE, LlmError, type LlmFailure } from "@quorvane-ai/kiv-llm";
import {
  imageOffloadProjection,
  type ImageOffloadTarget,
  type Session,
  type SessionSeq,
} from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";

export const name = "compaction-image-offload";
export const inject = ["sessions"];

/** Answers a route's demand for fewer images, in an agent's request and in a summary call. */
export function apply(ctx: Context): void {
  ctx.sessions.registerMessageProjection(imageOffloadProjection);
  ctx.on("agent/request-error", async (error, next) => (repairRequest(error) ? ({ kind: "retry" } as const) : next()));
  ctx.on("compaction/summary-error", async (error, next) => repairSummary(error) || next());
}

/**
 * Records that the first `count` images which these nodes still send are offloaded, or as many as there are. Answers
 * whether there were any.
 */
export function offloadOldestImages(session: Session, sourceEventSeqs: readonly SessionSeq[], count: number): boolean {
  const targets: ImageOffloadTarget[] = [];
  let remaining = count;
  for (const seq of sourceEventSeqs) {
    if (remaining <= 0) break;
    const imageIndexes = sentImageIndexes(session, seq).slice(0, remaining);
    if (imageIndexes.length > 0) targets.push({ seq, imageIndexes });
    remaining -= imageIndexes.length;
  }
  if (targets.length === 0) return false;
  session.append("image/offload", { targets });
  return true;
}

function repairRequest({ agent: { session }, failure, signal }: RequestError): boolean {
  const count = demandedOffload(failure);
  return count !== undefined && !signal.aborted && offloadOldestImages(session, session.surface.nodes, count);
}

function repairSummary({ session, sourceEventSeqs, error, signal }: SummaryError): boolean {
  const count = error instanceof LlmError ? demandedOffload(error.failure) : undefined;
  if (count === undefined) return false;
  signal?.throwIfAborted();
  return offloadOldestImages(session, sourceEventSeqs, count);
}

function demandedOffload({ code, offloadImages }: LlmFailure): number | undefined {
  return code === IMAGE_OFFLOAD_REQUIRED_CODE ? offloadImages : undefined;
}

/** An offloaded image keeps its number, so that the others keep theirs. */
function sentImageIndexes(session: Session, seq: SessionSeq): number[] {
  const event = session.eventAt(seq);
  if (event?.type !== "user/message" && event?.type !== "tool/result") return [];
  const images = session.deriveEventMessage(event)?.content.filter((block) => block.type === "image") ?? [];
  return images.flatMap((image, index) => (image.offloaded === true ? [] : index));
}
