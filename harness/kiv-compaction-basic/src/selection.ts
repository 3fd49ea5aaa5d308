import { balancedBoundaries, hasSystemHead, isCompactCheckpoint } from "@quorvane-ai/kiv-compaction";
import type { Session, SessionSeq } from "@quorvane-ai/kiv-session";
import type { Measurement } from "@quorvane-ai/kiv-token-meter";

/** A run of surface nodes. After a replacement the seqs on a surface don't ascend, so positions come with them. */
export interface Selection {
  readonly start: SessionSeq;
  readonly end: SessionSeq;
  readonly startIdx: number;
  readonly endIdx: number;
  readonly shadowedSeqs: readonly SessionSeq[];
}

/** All that lies between the system prompt and the newest `retainTokens`, if anything does. The newest node always stays. */
export function selectCompactableRange(
  session: Session,
  { nodes }: Measurement,
  retainTokens: number,
): Selection | undefined {
  if (nodes.length === 0) return undefined;
  const surface = session.surface.nodes;
  if (nodes.length !== surface.length || nodes.some(({ seq }, position) => seq !== surface[position])) {
    throw new Error("compaction: token-meter surface does not match the current session surface");
  }
  const startIdx = hasSystemHead(session) ? 1 : 0;
  let retained = 0;
  let keepIdx = nodes.findLastIndex(({ tokens }) => (retained += tokens) >= retainTokens);
  const isBalanced = balancedBoundaries(session);
  while (keepIdx > startIdx && !isBalanced[keepIdx]) keepIdx -= 1;

  const shadowedSeqs = surface.slice(startIdx, Math.max(keepIdx, 0));
  const [start, end] = [shadowedSeqs[0], shadowedSeqs.at(-1)];
  if (start === undefined || end === undefined) return undefined;
  return { start, end, startIdx, endIdx: keepIdx - 1, shadowedSeqs };
}

/** What one summary call is given of the older part. */
export interface Piece extends Selection {
  readonly tokens: number;
  /** It reaches to the part that is retained. */
  readonly isLast: boolean;
}

/** The beginning of the compactable range, up to `mostTokens`. Nothing when that leaves nothing new to summarise. */
export function selectPiece(
  session: Session,
  measurement: Measurement,
  retainTokens: number,
  mostTokens: number,
): Piece | undefined {
  const tokensOf = (from: number, to?: number): number =>
    measurement.nodes.slice(from, to).reduce((sum, { tokens }) => sum + tokens, 0);
  const range = selectCompactableRange(session, measurement, retainTokens);
  if (range === undefined) return undefined;
  const beyond = tokensOf(range.startIdx) - mostTokens;
  const piece = beyond > retainTokens ? selectCompactableRange(session, measurement, beyond) : range;
  if (piece === undefined || isBareCheckpoint(session, piece)) return undefined;
  return { ...piece, tokens: tokensOf(piece.startIdx, piece.endIdx + 1), isLast: piece.end === range.end };
}

export function validateSurfaceRegion(session: Session, start: SessionSeq, end: SessionSeq): Selection {
  const surface = session.surface.nodes;
  const startIdx = surface.indexOf(start);
  const endIdx = surface.indexOf(end);
  if (startIdx < 0) throw badRegion(`start seq ${start} not found in surface`);
  if (endIdx < 0) throw badRegion(`end seq ${end} not found in surface`);
  if (startIdx > endIdx) {
    throw badRegion(
      `start seq ${start} (position ${startIdx}) is after end seq ${end} (position ${endIdx}) on the surface`,
    );
  }
  if (startIdx === 0 && hasSystemHead(session)) throw badRegion(`start seq ${start} is the protected system head`);
  const isBalanced = balancedBoundaries(session);
  if (!isBalanced[startIdx]) {
    throw badRegion(`start seq ${start} is not a balanced boundary (would split a step's tool-call/result pair)`);
  }
  if (!isBalanced[endIdx + 1]) {
    throw badRegion(`end seq ${end} is not a balanced boundary (would split a step, or the step is still open)`);
  }
  return { start, end, startIdx, endIdx, shadowedSeqs: surface.slice(startIdx, endIdx + 1) };
}

/** Whether a selection is an earlier summary and nothing else. Summarising that again would only lose more. */
export function isBareCheckpoint(session: Session, { start, end }: Selection): boolean {
  const event = session.eventAt(start);
  return start === end && event?.type === "user/message" && isCompactCheckpoint(event.data.source);
}

function badRegion(fault: string): Error {
  return new Error(`compactRegion: ${fault}`);
}
