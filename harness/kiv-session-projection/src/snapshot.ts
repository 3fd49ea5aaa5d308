import { type Cell, viewOf } from "./cell.ts";

/** Views by the key of their projection. */
export type ProjectionViews = Readonly<Record<string, unknown>>;

/** The views of a session at one moment. */
export interface ProjectionSnapshot {
  /** The last event that every one of them has folded; -1 is none. */
  readonly asOfSeq: number;
  readonly values: ProjectionViews;
}

export function viewsOf(cells: readonly Cell[]): ProjectionViews {
  const visible = cells.filter(({ definition }) => definition.wire !== undefined);
  return Object.fromEntries(visible.map((cell) => [cell.definition.key, viewOf(cell)]));
}
