/*
 * Runs the compactions that are asked for by hand and reports their failures under a few codes.
 * Both entry points reserve the agent first, choose or check the span only once they have it, and
 * then share one path that replaces the span and flushes the log. The order matters: a span picked
 * before the reservation could be out of date when the job starts.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import {
  type CompactionResult,
  ManualCompactionError,
  type ManualCompactionOptions,
  SurfaceChangedError,
} from "@quorvane-ai/kiv-compaction";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { SessionSeq } from "@quorvane-ai/kiv-session";
import { CommitError, compactSpan, type RegionDependencies, type SpanOptions } from "./compact-span.ts";
import type { TargetPolicy } from "./config.ts";
import { assertCompactionInactive, inspectCompactionEntryState } from "./lock.ts";
import { retainedTokens } from "./pressure.ts";
import { isBareCheckpoint, type Selection, selectCompactableRange, validateSurfaceRegion } from "./selection.ts";

export function compactOlderPart(
  dependencies: RegionDependencies,
  agent: Agent,
  policy: TargetPolicy | undefined,
  options: ManualCompactionOptions,
): Promise<CompactionResult | undefined> {
  const { session } = agent;
  return reserve(agent, options, async (spanOptions) => {
    const measurement = dependencies.meter.measure(session);
    // A share of the conversation and not of the window: who asks for a compaction wants one however short it is.
    const conversationTokens = measurement.nodes.reduce((sum, { tokens }) => sum + tokens, 0);
    // With a retainRatio of 0.2, a conversation of 5,000 tokens keeps about the newest 1,000,
    // while a fixed retainTokens ignores that size. Without a policy the 0 still spares the newest
    // node.
    const retain = policy === undefined ? 0 : retainedTokens(policy, conversationTokens);
    const selection = selectCompactableRange(session, measurement, retain);
    if (selection === undefined || isBareCheckpoint(session, selection)) return undefined;
    return compactDurably(dependencies, agent, selection, spanOptions);
  });
}

export function compactRegion(
  dependencies: RegionDependencies,
  agent: Agent,
  start: SessionSeq,
  end: SessionSeq,
  options: ManualCompactionOptions,
): Promise<CompactionResult> {
  // A bad region throws while the arguments are built, outside the catch in `compactDurably`, so
  // it keeps its own message and isn't reported as a failed summary.
  return reserve(agent, options, (spanOptions) =>
    compactDurably(dependencies, agent, validateSurfaceRegion(agent.session, start, end), spanOptions),
  );
}

/** Runs a job as the agent's only activity: no turn may begin or end inside a compaction. */
async function reserve<Result>(
  agent: Agent,
  options: ManualCompactionOptions,
  job: (options: SpanOptions) => Promise<Result>,
): Promise<Result> {
  assertCompactionInactive(inspectCompactionEntryState(agent.session), "manual compaction");
  try {
    return await agent.runMaintenance((cancelled) =>
      job({ ...options, signal: options.signal ? AbortSignal.any([cancelled, options.signal]) : cancelled }),
    );
  } catch (cause) {
    if (!(cause instanceof HarnessError) || cause.code !== "AGENT_BUSY") throw cause;
    throw new ManualCompactionError("busy", "manual compaction: the agent is working; wait until it is idle", {
      cause,
    });
  }
}

/** No request follows that would flush the log, and whoever asked is about to be told that it is done. */
async function compactDurably(
  dependencies: RegionDependencies,
  agent: Agent,
  selection: Selection,
  options: SpanOptions,
): Promise<CompactionResult> {
  const result = await compactSpan(dependencies, agent, selection, options).catch((error: unknown) => {
    // Must come first: a cancelled job also lands here, and would otherwise be reported as a
    // summary that could not be made.
    options.signal.throwIfAborted();
    return throwManualFailure(error);
  });
  // The summary has been written by now, so a failed flush gets the commit code and isn't taken
  // for a failed summary.
  await dependencies.flush(agent.session).catch((error: unknown) => throwManualFailure(new CommitError(error)));
  return result;
}

function throwManualFailure(error: unknown): never {
  if (error instanceof CommitError) {
    throw new ManualCompactionError("commit", "manual compaction did not commit cleanly", { cause: error.cause });
  }
  if (error instanceof SurfaceChangedError) {
    const message = "the compacted history changed during manual compaction";
    throw new ManualCompactionError("changed", message, { cause: error });
  }
  // Whatever isn't recognised above ends here, not just a summary that is too long; the cause
  // tells which.
  throw new ManualCompactionError("summary", "manual compaction could not produce a smaller summary", { cause: error });
}
