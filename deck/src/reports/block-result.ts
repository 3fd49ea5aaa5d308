import { SOURCE_LABELS, type DataSourceId } from "../blocks/data-sources.ts";
import { round } from "../blocks/figures.ts";
import { percentOf, ratioOf, sumOf, type ValueFormat } from "./report-values.ts";

/** A report always renders every block, so missing data is a result and never an error. */
export type BlockResult<Payload> = { status: "ok"; payload: Payload } | EmptyBlock | UnconnectedBlock;

export interface EmptyBlock {
  status: "empty";
  /** Shown in place of the block. */
  note: string;
}

export interface UnconnectedBlock {
  status: "not_connected";
  needs: { source: DataSourceId; label: string }[];
}

export type DatasetPayload = BarList | ReportTable | Split | Funnel;

export interface Bar {
  label: string;
  value: number;
  note?: string;
  tag?: string;
}

export interface BarList {
  /** `share` is the bar's length against that of the longest. */
  rows: (Bar & { share: number })[];
  format: ValueFormat;
}

export interface ReportTable {
  columns: { key: string; label: string; align?: "right"; format?: ValueFormat | "text" }[];
  /** By column key. `sub` is a second line below the first cell. */
  rows: Record<string, string | number | null>[];
}

export interface Split {
  parts: { key: string; label: string; value: number; tone: "good" | "neutral" | "bad" }[];
  total: number;
}

export interface Funnel {
  /** The rates are in per cent. The first step has none, and neither has a step that follows an empty one. */
  steps: { label: string; value: number; of_previous?: number; of_first?: number }[];
}

/** For a block that names something which this version doesn't have. */
export const NO_SUCH_BLOCK = empty("这一块还没有");
export const NOTHING_IN_RANGE = empty("这一段还没有");

export function ok<Payload>(payload: Payload): BlockResult<Payload> {
  return { status: "ok", payload };
}

export function empty(note: string): EmptyBlock {
  return { status: "empty", note };
}

export function notConnected(...sources: DataSourceId[]): UnconnectedBlock {
  return {
    status: "not_connected",
    needs: [...new Set(sources)].map((source) => ({ source, label: SOURCE_LABELS[source] })),
  };
}

export function barList(
  bars: readonly Bar[],
  format: ValueFormat,
  longest = Math.max(...bars.map(({ value }) => value)),
): BarList {
  return { rows: bars.map((bar) => ({ ...bar, share: ratioOf(bar.value, longest) ?? 0 })), format };
}

export function splitOf(parts: Split["parts"]): Split {
  return { parts, total: sumOf(parts, ({ value }) => value) };
}

export function funnelOf(steps: readonly { label: string; value: number }[]): Funnel {
  return {
    steps: steps.map((step, index) => {
      if (index === 0) return step;
      const of_previous = percentOf(step.value, steps[index - 1]?.value ?? 0);
      const of_first = percentOf(step.value, steps[0]?.value ?? 0);
      return {
        ...step,
        ...(of_previous !== undefined && { of_previous: round(of_previous, 1) }),
        ...(of_first !== undefined && { of_first: round(of_first, 1) }),
      };
    }),
  };
}
