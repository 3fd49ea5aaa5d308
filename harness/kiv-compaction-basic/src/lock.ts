import { ManualCompactionError } from "@quorvane-ai/kiv-compaction";
import type { Session, SessionSeq } from "@quorvane-ai/kiv-session";

/** What the log says to a compaction that wants to begin. */
export interface CompactionEntryState {
  readonly openTurn: number | null;
  /** The `compaction/start` that has no end yet. It is the session's compaction lock. */
  readonly unmatchedStartSeq: SessionSeq | null;
  readonly endSeedSeq: SessionSeq | null;
}

export function inspectCompactionEntryState(session: Session): CompactionEntryState {
  let openTurn: number | null | undefined;
  let unmatchedStartSeq: SessionSeq | null | undefined;
  let endSeedSeq: SessionSeq | undefined;
  for (let seq = session.seq - 1; seq >= 0; seq -= 1) {
    const event = session.eventAt(seq);
    if (event?.type === "session/end-seed") endSeedSeq ??= event.seq;
    if (unmatchedStartSeq === undefined && event?.type === "compaction/start") unmatchedStartSeq = event.seq;
    if (unmatchedStartSeq === undefined && event?.type === "compaction/end") unmatchedStartSeq = null;
    if (openTurn === undefined && event?.type === "turn/start") openTurn = event.data.turn;
    if (openTurn === undefined && event?.type === "turn/end") openTurn = null;
    if (openTurn !== undefined && unmatchedStartSeq !== undefined && endSeedSeq !== undefined) break;
  }
  return { openTurn: openTurn ?? null, unmatchedStartSeq: unmatchedStartSeq ?? null, endSeedSeq: endSeedSeq ?? null };
}

/** A start that a fork inherited is its source's affair, and locks nothing. `stage` begins the message. */
export function assertCompactionInactive({ unmatchedStartSeq, endSeedSeq }: CompactionEntryState, stage: string): void {
  if (unmatchedStartSeq === null || (endSeedSeq !== null && endSeedSeq > unmatchedStartSeq)) return;
  const message = `${stage}: compaction already in progress; the session compaction lock is already active`;
  throw new ManualCompactionError("busy", message);
}
