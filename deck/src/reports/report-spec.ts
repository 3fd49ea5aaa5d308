import type { ReportRange } from "./report-windows.ts";

/** How often a snapshot of the report is kept. Opening it always computes it anew. */
export type ReportRefresh = "on_open" | "daily" | "weekly";

/** What a report shows. It holds no figure. */
export interface ReportSpec {
  id: string;
  title: string;
  position: string;
  duties: readonly string[];
  /** Only somebody who holds one of these roles can compute it. */
  compute_roles: readonly string[];
  /** A metric key. */
  headline: string;
  headline_label?: string;
  blocks: readonly ReportBlock[];
  origin: "default" | "ai";
  refresh: ReportRefresh;
  default_range: ReportRange;
  /** `prompt` is the request, in the person's own words. */
  created?: { at: string; prompt: string };
}

export type ReportBlock = KpisBlock | TrendBlock | DatasetBlock;

export interface BlockFrame {
  id: string;
  title?: string;
  wide?: boolean;
}

export interface KpisBlock extends BlockFrame {
  kind: "kpis";
  metrics: readonly string[];
}

export interface TrendBlock extends BlockFrame {
  kind: "trend";
  metric: string;
}

export interface DatasetBlock extends BlockFrame {
  kind: "bars" | "table" | "split" | "funnel";
  dataset: string;
}
