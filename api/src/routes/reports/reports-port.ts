import type { Actor } from "@plenvaro/contracts";
import type { PanelFinding, PanelGap } from "@plenvaro/deck/blocks";
import type { BattleTally, ComputedReport, ReportRange, ReportRefresh, ReportSummary } from "@plenvaro/deck/reports";

export interface ReportsPort {
  /** The pinned ones first, the newest of them at the top. */
  list(actor: Actor, filter: ReportFilter): Promise<ListedReport[]>;
  compute(actor: Actor, id: string, range: ReportRange | undefined): Promise<ComputedReport>;
  /** Newest first. */
  snapshots(actor: Actor, id: string): SnapshotEntry[];
  /** `range` tells apart snapshots of the same instant. */
  snapshot(actor: Actor, id: string, at: string, range: ReportRange | undefined): ComputedReport;
  draft(actor: Actor, request: ReportRequest): Promise<DraftedReport>;
  pin(actor: Actor, draft_id: string, pin: ReportPin): Promise<ReportSummary>;
  addBlock(actor: Actor, id: string, prompt: string): AddedBlock;
  /** For an owner of the brand. */
  teamSummary(actor: Actor): Promise<TeamSummary>;
}

export interface ReportFilter {
  position?: string;
  duty?: string;
}

export interface ListedReport extends ReportSummary {
  /** Both only for a pinned report. */
  pinned_at?: string;
  version?: number;
}

export interface SnapshotEntry {
  at: string;
  range: ReportRange;
}

export interface ReportRequest extends ReportFilter {
  prompt: string;
  title?: string;
}

/** `reads` tells the person what the figures were made from. */
export type DraftedReport =
  | { matched: true; report: ComputedReport; duty?: string; reads: string[] }
  | { matched: false; answer: string };

export interface ReportPin {
  position: string;
  duty?: string;
  refresh: ReportRefresh;
  title?: string;
}

export type AddedBlock = { changed: true; answer: string; version: number } | { changed: false; answer: string };

export interface TeamSummary {
  computed_at: string;
  /** Always all five, in the same order. */
  panels: (({ status: "ok" } & PanelFinding) | ({ status: "gap" } & PanelGap))[];
  /** Each is absent where its panel is a gap. The change is in per cent, against the seven days before. */
  signals: { sales_change?: number | "none"; pending_replies?: number };
  today: BattleTally;
}
