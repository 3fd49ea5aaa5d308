/*
 * Replaces a stretch of a session's surface with one user message that holds its summary.
 * compactSpan opens a bracket in the log, flushes, has summarizeCompaction obtain a summary that
 * is smaller than what it replaces, and lets commit swap it in. The bracket's start is followed by
 * one end, written by commit on success and by fail otherwise. The span is tested again after the
 * waiting, since the session can change in the meantime.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import {
  compactCheckpointSource,
  type CompactionResult,
  type ManualCompactionOptions,
} from "@quorvane-ai/kiv-compaction";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { createUserMessage, normalizeLlmFailure, type UserMessage } from "@quorvane-ai/kiv-llm";
import type { CompactionIdentity, Session, SessionEvents, SessionSeq } from "@quorvane-ai/kiv-session";
import type { TokenMeter } from "@quorvane-ai/kiv-token-meter";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { assertCompactionInactive, inspectCompactionEntryState } from "./lock.ts";
import { frameSummary } from "./prompts.ts";
import { type Selection, validateSurfaceRegion } from "./selection.ts";
import {
  assertSelectedSpanStable,
  prepareCompaction,
  type PreparedCompaction,
  type SummarizationInput,
} from "./span.ts";

export interface RegionDependencies {
  readonly meter: Pick<TokenMeter, "measure" | "estimateMessage">;
  flush(session: Session): Promise<unknown>;
  summarize(input: SummarizationInput, owner: Agent, signal: AbortSignal): Promise<string>;
  /** Answers whether somebody has repaired what made a summary fail. */
  recover(error: unknown, agent: Agent, sourceEventSeqs: readonly SessionSeq[], signal: AbortSignal): Promise<boolean>;
}

export type SpanOptions = ManualCompactionOptions & { readonly signal: AbortSignal };

/** The summary was good, but the log didn't take it. */
export class CommitError extends HarnessError {
  constructor(cause: unknown) {
    super("compaction: the summary could not be committed", "COMPACTION_COMMIT", { cause });
  }
}

interface SummarizedCompaction extends PreparedCompaction {
  readonly summary: string;
  readonly checkpoint: UserMessage;
}

/**
 * The data that the start, the summary and the end have in common, which ties them to one
 * compaction.
 */
type Bracket = SessionEvents["compaction/start"];

/** One compaction from its start to its end in the log. When it fails the surface is as it was, and the end says why. */
export async function compactSpan(
  dependencies: RegionDependencies,
  agent: Agent,
  selection: Selection,
  { sourceCommandId, signal }: SpanOptions,
): Promise<CompactionResult> {
  const { session } = agent;
  signal.throwIfAborted();
  const entry = inspectCompactionEntryState(session);
  // Both checks come before the first append, so a compaction that is refused here leaves no start
  // behind.
  assertCompactionInactive(entry, "compaction");
  const identity = { compactionId: randomUUID(), ...(sourceCommandId !== undefined && { sourceCommandId }) };
  const bracket: Bracket = { ...identity, turn: entry.openTurn };

  // Keeps the end single: after an abort has written it, the catch below calls fail again for the
  // same compaction, and that call does nothing.
  let isOpen = true;
  const fail = (error: unknown): void => {
    if (!isOpen) return;
    isOpen = false;
    const { message, code } = normalizeLlmFailure(error);
    session.whenAppendable(() => session.append("compaction/end", { ...bracket, error: { message, code } }));
  };
  // A cancelled turn ends without waiting for us, and a log whose compaction outlasts its turn can't be opened again.
  const failAtOnce = (): void => fail(new HarnessError("the compaction was cancelled", "ABORTED"));

  session.append("compaction/start", bracket);
  // Added after the start is appended, so that the end can't come before it.
  signal.addEventListener("abort", failAtOnce);
  try {
    // A listener of the start may have cancelled already.
    signal.throwIfAborted();
    // waitFor gives up at an abort, even if the flush itself goes on.
    await waitFor(dependencies.flush(session), signal);
    const summarized = await summarizeCompaction(dependencies, agent, selection, identity, signal);
    // Nothing is awaited from here on, so no event can come between the test and the replacement.
    signal.throwIfAborted();
    // From here commit writes the end. An abort that fires during its append must not add another.
    signal.removeEventListener("abort", failAtOnce);
    // The summary holds only for the content it was made from.
    assertSelectedSpanStable(dependencies.meter, session, summarized);
    return commit(session, bracket, summarized);
  } catch (error) {
    signal.removeEventListener("abort", failAtOnce);
    fail(error);
    throw error;
  }
}

async function summarizeCompaction(
  dependencies: RegionDependencies,
  agent: Agent,
  selection: Selection,
  identity: CompactionIdentity,
  signal: AbortSignal,
): Promise<SummarizedCompaction> {
  const { meter } = dependencies;
  const prepared = prepareCompaction(meter, agent.session, selection);
  let summary: string;
  signal.throwIfAborted();
  try {
    summary = await waitFor(dependencies.summarize(prepared.input, agent, signal), signal);
  } catch (error) {
    // After a cancellation nobody is asked to recover, and the error goes straight up.
    if (signal.aborted) throw error;
    assertSelectedSpanStable(meter, agent.session, prepared);
    if (!(await waitFor(dependencies.recover(error, agent, prepared.shadowedSeqs, signal), signal))) throw error;
    // The bounds stay the same, but the repair may have changed what lies between them, so the
    // selection is made anew.
    const repaired = validateSurfaceRegion(agent.session, prepared.start, prepared.end);
    // The identity is passed on, so the new attempt stays in the same bracket. Attempts go on
    // until one succeeds or throws, so recover has to answer false at some point.
    return summarizeCompaction(dependencies, agent, repaired, identity, signal);
  }

  const checkpoint = createUserMessage({
    content: [{ type: "text", text: frameSummary(summary) }],
    source: compactCheckpointSource(identity.compactionId, identity.sourceCommandId),
  });
  const tokens = meter.estimateMessage(checkpoint);
  // The framed message is measured, not the bare summary. Against 1200 shadowed tokens, 1199 pass
  // and 1200 are refused, so a compaction that gains nothing by the estimate is never committed.
  if (tokens >= prepared.shadowedRouteTokenCount) {
    const sizes = `${tokens} estimated framed tokens >= ${prepared.shadowedRouteTokenCount}`;
    throw new HarnessError(`summary is not smaller than the shadowed content (${sizes})`, "SUMMARY_TOO_LARGE");
  }
  return { ...prepared, summary, checkpoint };
}

function commit(session: Session, bracket: Bracket, summarized: SummarizedCompaction): CompactionResult {
  const { start, end, shadowedSeqs, shadowedTokenCount, summary, checkpoint } = summarized;
  const span = { shadowedRange: { start, end }, shadowedSeqs, shadowedTokenCount };
  // Has to be read before the append moves session.seq. The checkpoint is second in the batch:
  // with session.seq at 40 the summary event gets 40 and the checkpoint 41.
  const checkpointSeq = (session.seq + 1) as SessionSeq;
  try {
    // All three go in with one call, and the surfaceOp puts the checkpoint in place of the nodes
    // from start to end. This end carries no error, which marks success.
    session.append([
      { type: "compaction/summary", data: { ...bracket, ...span } },
      {
        type: "user/message",
        data: checkpoint,
        surfaceOp: { startSeq: start, endSeq: end },
        sourceEventSeqs: shadowedSeqs,
      },
      { type: "compaction/end", data: bracket },
    ]);
  } catch (cause) {
    // Gives a failed append a type of its own, so callers can tell it from a failed summary.
    // compactSpan still records it in the end.
    throw new CommitError(cause);
  }
  // The turn belongs to the log's bracket and is left out of the result.
  const { turn: _, ...identity } = bracket;
  return { ...identity, ...span, summary, checkpointSeq };
}
