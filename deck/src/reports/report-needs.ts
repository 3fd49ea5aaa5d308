import type { DataSourceId } from "../blocks/data-sources.ts";
import { DATASET_BY_ID } from "./datasets/dataset-table.ts";
import { METRIC_BY_KEY } from "./metrics/metric-table.ts";
import type { ReportBlock, ReportSpec } from "./report-spec.ts";
import { RANGE_DAYS, type ReportRange } from "./report-windows.ts";

/** What a query context has to hold, so that no figure comes out short. */
export interface ReportNeeds {
  sources: DataSourceId[];
  /** Whole days before today, the compared ones included. */
  days: number;
  /** The orders of all time as well. */
  lifetime: boolean;
}

type Reader = { source: DataSourceId; lifetime?: true } | undefined;

export function reportNeeds({ headline, blocks }: ReportSpec, range: ReportRange): ReportNeeds {
  return needsOf([METRIC_BY_KEY.get(headline), ...blocks.flatMap(readersOf)], range);
}

export function summaryNeeds({ headline }: ReportSpec): ReportNeeds {
  return needsOf([METRIC_BY_KEY.get(headline)], "30d");
}

function readersOf(block: ReportBlock): Reader[] {
  if (block.kind === "kpis") return block.metrics.map((key) => METRIC_BY_KEY.get(key));
  // A trend is annotated with the cards that were applied.
  if (block.kind === "trend") return [METRIC_BY_KEY.get(block.metric), { source: "approvals" }];
  return [DATASET_BY_ID.get(block.dataset)];
}

function needsOf(readers: readonly Reader[], range: ReportRange): ReportNeeds {
  return {
    sources: [...new Set(readers.flatMap((reader) => reader?.source ?? []))],
    days: 2 * RANGE_DAYS[range],
    lifetime: readers.some((reader) => reader?.lifetime),
  };
}
