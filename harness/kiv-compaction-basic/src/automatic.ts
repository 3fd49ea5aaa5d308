import { type Agent, agentCarrier } from "@quorvane-ai/kiv-agent";
import type {} from "@quorvane-ai/kiv-compaction-tool-result-pruner";
import { errorChain, isContextWindowExceededError, normalizeLlmFailure, type UserMessage } from "@quorvane-ai/kiv-llm";
import type { Session, SessionSeq } from "@quorvane-ai/kiv-session";
import type { Measurement } from "@quorvane-ai/kiv-token-meter";
import type { Context } from "@quorvane-ai/trellon";
import { compactSpan, type RegionDependencies } from "./compact-span.ts";
import type { TargetPolicy } from "./config.ts";
import { retainedTokens } from "./pressure.ts";
import { selectCompactableRange, selectPiece } from "./selection.ts";

const SPARSE = /[^\u2e80-\ud7ff\uff00-\uffef]+/g;

/** One occasion on which an agent's surface has to shrink. */
export interface Occasion {
  readonly ctx: Context;
  readonly dependencies: RegionDependencies;
  readonly agent: Agent;
  readonly policy: TargetPolicy;
  readonly signal: AbortSignal;
}

/** Prunes, and summarises if that wasn't enough. Answers what the step must tell the model again. */
export async function relievePressure(
  occasion: Occasion,
  contextWindow: number,
  isDue: () => boolean,
  entering: readonly UserMessage[],
): Promise<readonly UserMessage[]> {
  const measurement = measure(occasion);
  const retain = asEstimate(retainedTokens(occasion.policy, contextWindow), measurement);
  pruneOlderPart(occasion, retain);
  if (!isDue() || !(await summarizeOlderPart(occasion, retain, isDue))) return [];
  return restoreContext(occasion, entering);
}

/**
 * Prunes and summarises, whatever the meter says: the provider has just shown that it says too little, or that the
 * window is smaller than it is known to be. Answers whether the surface shrank.
 */
export async function relieveOverflow(occasion: Occasion): Promise<boolean> {
  const { agent, policy } = occasion;
  const { session } = agent;
  const before = measure(occasion);
  const contextWindow = session.requestContext()?.contextWindow ?? before.totalTokens;
  const totalTokens = Math.max(before.totalTokens, contextWindow);
  const retain = asEstimate(retainedTokens(policy, contextWindow), { ...before, totalTokens });

  const isPruned = pruneOlderPart(occasion, retain);
  const isSummarized = await summarizeOlderPart(occasion, retain, () => true);
  if (isSummarized) {
    const restored = await restoreContext(occasion, []);
    session.append(restored.map((data) => ({ type: "user/message", data, surfaceOp: "append" })));
  }
  const hasShrunk = isPruned || isSummarized;
  if (hasShrunk && measure(occasion).estimatedTokens + denseCharacters(session) < contextWindow) return true;
  // The excess is in the recent part. Kept whole, one huge result there would fail every later request too.
  return prune(occasion, session.surface.nodes) || hasShrunk;
}

/**
 * Answers whether a summary was written. A failure is a warning. What is too long for one summary call, as after a
 * switch to a smaller model, goes piece by piece for as long as `isDue`: each summary begins the next piece.
 */
async function summarizeOlderPart(occasion: Occasion, retainTokens: number, isDue: () => boolean): Promise<boolean> {
  const { ctx, dependencies, agent, policy, signal } = occasion;
  let mostTokens = Infinity;
  let retries = policy.compactionRetries;
  let isSummarized = false;
  let failure: unknown;
  while (retries >= 0) {
    const piece = selectPiece(agent.session, measure(occasion), retainTokens, mostTokens);
    if (piece === undefined) break;
    try {
      await compactSpan(dependencies, agent, piece, { signal });
      if (piece.isLast || !isDue()) return true;
      isSummarized = true;
      failure = undefined;
      // The next piece may begin with a message that is longer than this one was.
      mostTokens *= 2;
    } catch (error) {
      signal.throwIfAborted();
      failure = error;
      if (isContextWindowExceededError(normalizeLlmFailure(error).message)) mostTokens = piece.tokens / 2;
      else retries -= 1;
    }
  }
  if (failure !== undefined) ctx.logger.warn("%s", `compaction failed: ${errorChain(failure)}`);
  return isSummarized;
}

function pruneOlderPart(occasion: Occasion, retainTokens: number): boolean {
  const older = selectCompactableRange(occasion.agent.session, measure(occasion), retainTokens);
  return prune(occasion, older?.shadowedSeqs ?? []);
}

/** The pruner is optional. */
function prune({ ctx, agent, signal }: Occasion, seqs: readonly SessionSeq[]): boolean {
  signal.throwIfAborted();
  return (ctx.get("toolResultPruner")?.prune(agent.session, seqs) ?? 0) > 0;
}

async function restoreContext(occasion: Occasion, entering: readonly UserMessage[]): Promise<readonly UserMessage[]> {
  const { ctx, agent, signal } = occasion;
  const event = { agent, entering, signal };
  const restored = await ctx.waterfall(agentCarrier(agent), "compaction/restore-context", event, async () => []);
  signal.throwIfAborted();
  return restored;
}

/**
 * A number of real tokens, in the estimates that nodes are priced in. Where these are too low, as for Chinese, the
 * retained part would otherwise fill most of the window.
 */
function asEstimate(tokens: number, { totalTokens, estimatedTokens }: Measurement): number {
  return totalTokens > estimatedTokens ? (tokens * estimatedTokens) / totalTokens : tokens;
}

/** The characters of Chinese and its neighbours on the surface. Each is about a token, which the estimate misses. */
function denseCharacters(session: Session): number {
  const blocks = session.surface.nodes.flatMap((seq) => {
    const event = session.eventAt(seq);
    return (event && session.deriveEventMessage(event))?.content ?? [];
  });
  return blocks.reduce((sum, block) => sum + (block.type === "text" ? block.text.replaceAll(SPARSE, "").length : 0), 0);
}

function measure({ dependencies, agent }: Occasion): Measurement {
  return dependencies.meter.measure(agent.session);
}
