import type { SessionEvent } from "@quorvane-ai/kiv-session";
import { advanceCell, type Cell, cursorBefore, type LogOrigin, newCell } from "./cell.ts";
import type { ProjectionDefinition } from "./definition.ts";

/** The states of a session's projections by key, in the form in which they are stored. */
export type ProjectionCheckpoint = Readonly<Record<string, CheckpointRow>>;

export interface CheckpointRow {
  /** The last event that the state has folded; -1 is none. */
  readonly seq: number;
  /** The version of the projection that folded it. */
  readonly ver: number;
  readonly val: unknown;
}

export function checkpointOf(cells: readonly Cell[]): ProjectionCheckpoint {
  return Object.fromEntries(
    cells.map(({ definition: { key, stateVersion }, observedSeq, state }) => [
      key,
      { seq: observedSeq, ver: stateVersion, val: state },
    ]),
  );
}

/** The cell that a stored row stands for, unless the row is missing, damaged or of another version. */
export function cellFromRow(
  definition: ProjectionDefinition<unknown>,
  checkpoint: ProjectionCheckpoint,
): Cell | undefined {
  const { key, stateVersion, stateSchema } = definition;
  const row = Object.hasOwn(checkpoint, key) ? checkpoint[key] : undefined;
  if (row?.ver !== stateVersion) return undefined;
  try {
    return { definition, state: stateSchema.parse(row.val), observedSeq: row.seq };
  } catch {
    // The log can give the state again, so a row that can't be read counts as missing.
    return undefined;
  }
}

/** Folds to the end of the events: from the stored row if that is of use, else from the start of the log. */
export function foldFromRow(
  definition: ProjectionDefinition<unknown>,
  origin: LogOrigin,
  checkpoint: ProjectionCheckpoint,
  events: readonly SessionEvent[],
  offset: number,
): Cell {
  const end = cursorBefore(offset + events.length);
  const stored = cellFromRow(definition, checkpoint);
  const cell = stored !== undefined && stored.observedSeq <= end ? stored : newCell(definition, origin);
  advanceCell(cell, (seq) => events[seq - offset], end);
  return cell;
}
