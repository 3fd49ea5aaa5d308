import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { listOf, recordOf } from "../text/lenient.ts";
import type { ReportChart } from "./chart.ts";

/** In the order in which a report shows them. */
export const WEEKLY_MODULES = ["summary", "funnel", "credits", "anomalies", "business", "rapport", "advisor"] as const;

export type WeeklyModule = (typeof WEEKLY_MODULES)[number];
export type UsagePurposeBucket = "patrol" | "data" | "chat" | "draft" | "retry" | "other";

export interface ReportWeek {
  from_date: string;
  to_date: string;
  label: string;
  tz: string;
  is_current?: boolean;
  prev_week_of?: string;
  next_week_of?: string;
}

/** A sentence that people keep deleting from a position's drafts. */
export interface RepeatedEdit {
  phrase: string;
  count: number;
  card_ids: string[];
  /** The writing rule that the position can remember. */
  memory_text: string;
}

export interface PositionWeeklyReport {
  schema_version: 1;
  position_id: string;
  position_name: string;
  week: ReportWeek;
  generated_at: string;
  /** There is nothing to report. */
  empty: boolean;
  summary?: string[];
  /** How much work reached each stage, from the first. */
  funnel?: { stages: { label: string; count: number }[] };
  credits?: {
    total: number;
    previous_total?: number;
    by_purpose: Partial<Record<UsagePurposeBucket, number>>;
    /** Where the figures are money paid for models. Without it they are credits. */
    currency?: string;
  };
  anomalies?: { items: { title: string; detail?: string }[] };
  business?: { charts: ReportChart[] };
  /** What people did with the position's drafts. */
  rapport?: { approved: number; edited: number; rejected: number; repeat_edits: RepeatedEdit[] };
  advisor?: { items: { title: string; advice?: "keep" | "rollback" | "wait"; reason: string }[] };
}

export function weeklyModulesPresent(report: PositionWeeklyReport): WeeklyModule[] {
  const modules = recordOf(report);
  return WEEKLY_MODULES.filter((name) => {
    if (name === "summary") return listOf(modules.summary).length > 0;
    if (name === "business") return listOf(recordOf(modules.business).charts).length > 0;
    return isRecord(modules[name]);
  });
}
