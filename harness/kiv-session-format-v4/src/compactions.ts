import type { SessionEventOf, SurfaceSpan } from "@quorvane-ai/kiv-session";
import { SessionFormatError } from "@quorvane-ai/kiv-session-format";

type Start = SessionEventOf<"compaction/start">["data"];

/** The compactions of a log: one at a time, each from its start over one summary to its end, within one turn. */
export class Compactions {
  private open: (Start & { hasSummary: boolean }) | undefined;

  start(data: Start, openTurn: number | null): void {
    if (this.open !== undefined) throw new SessionFormatError("compaction/start overlaps an open compaction");
    if (data.turn !== openTurn) throw new SessionFormatError("compaction/start does not match the open turn");
    this.open = { ...data, hasSummary: false };
  }

  summarize(data: Start, openTurn: number | null): void {
    const open = this.opened("compaction/summary", data, openTurn);
    if (open.hasSummary) throw new SessionFormatError("compaction/summary repeats");
    open.hasSummary = true;
  }

  end(data: SessionEventOf<"compaction/end">["data"], openTurn: number | null): void {
    const open = this.opened("compaction/end", data, openTurn);
    if (data.turn !== open.turn) throw new SessionFormatError("compaction/end changes its owner turn");
    if (data.error === undefined && !open.hasSummary) {
      throw new SessionFormatError("successful compaction/end requires one summary");
    }
    this.open = undefined;
  }

  /** A compaction that was open where the inherited events end is the source's affair. */
  forget(): void {
    this.open = undefined;
  }

  private opened(type: string, data: Start, openTurn: number | null): Start & { hasSummary: boolean } {
    if (this.open === undefined || this.open.compactionId !== data.compactionId) {
      throw new SessionFormatError(`${type} belongs to no open compaction`);
    }
    if (data.turn !== openTurn) throw new SessionFormatError(`${type} does not match the open turn`);
    return this.open;
  }
}

/** Checks that a span names exactly what stands on the surface, and leaves the system prompt alone. */
export function assertSurfaceSpan(
  type: string,
  { shadowedRange, shadowedSeqs }: SurfaceSpan,
  nodes: readonly number[],
  systemHead: number | undefined,
): void {
  const start = nodes.indexOf(shadowedRange.start);
  const end = nodes.indexOf(shadowedRange.end);
  const span = start < 0 || end < start ? [] : nodes.slice(start, end + 1);
  if (span.length === 0 || span.length !== shadowedSeqs.length || span.some((seq, at) => seq !== shadowedSeqs[at])) {
    throw new SessionFormatError(`${type} shadowedSeqs do not name an exact current surface span`);
  }
  if (systemHead !== undefined && span.includes(systemHead)) {
    throw new SessionFormatError("compaction cannot shadow the protected system head");
  }
}
