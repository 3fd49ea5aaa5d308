/*
 * Turns the facts of one week into the report, without reading anything itself. Each section has a
 * function that returns undefined when there is nothing to tell, and `buildPositionWeeklyReport`
 * keeps only the others. Anomalies need the credits for the share spent on retries, and the
 * summary is worded from the finished sections, so this order must stay.
 */
import type { PositionWeeklyReport, ReportChart, UsagePurposeBucket } from "@plenvaro/contracts/reports";
import { adviceOf, type TrialChange } from "./advice.ts";
import { repeatEdits, type CardFact, type ExecFact } from "./card-facts.ts";
import { classifyUsagePurpose, type RunFact, type UsageFact } from "./usage-purpose.ts";
import { weekOfWindow, type WeekWindow } from "./week.ts";

/** Above this share of the spending, running things again is worth a remark. */
const COSTLY_RETRY_SHARE = 0.3;

/** Everything in it lies in the week. */
export interface WeeklyInput {
  position_id: string;
  position_name: string;
  window: WeekWindow;
  now: string;
  /** That of the usage's costs. */
  currency: string;
  runs: RunFact[];
  usage: UsageFact[];
  proposed: CardFact[];
  /** Whenever they were proposed. */
  decided: CardFact[];
  executions: ExecFact[];
  charts?: ReportChart[];
  trials?: TrialChange[];
}

type Report = PositionWeeklyReport;

/** A section with nothing to tell is left out. */
export function buildPositionWeeklyReport(input: WeeklyInput): Report {
  const { position_id, position_name, window, now, charts = [], trials = [] } = input;
  const funnel = funnelOf(input);
  const credits = creditsOf(input);
  const anomalies = anomaliesOf(input, credits);
  const rapport = rapportOf(input);
  const advice = trials.map((trial) => ({ title: trial.title, ...adviceOf(trial, Date.parse(now)) }));
  // Spreading undefined or false adds no key. `empty` depends on that, because it counts the keys.
  const sections = {
    ...(funnel && { funnel }),
    ...(credits && { credits }),
    ...(anomalies && { anomalies }),
    ...(charts.length > 0 && { business: { charts } }),
    ...(rapport && { rapport }),
    ...(advice.length > 0 && { advisor: { items: advice } }),
  };
  // Charts and advice add no sentences, so a report with only those isn't empty and still has no
  // `summary`.
  const summary = summaryOf(sections, input.currency);
  return {
    schema_version: 1,
    position_id,
    position_name,
    week: weekOfWindow(window),
    generated_at: now,
    empty: Object.keys(sections).length === 0,
    ...sections,
    ...(summary.length > 0 && { summary }),
  };
}

/**
 * The stages count separate things and needn't shrink from one to the next: cards proposed last
 * week and approved in this one count only from the third stage on.
 */
function funnelOf({ runs, proposed, decided, executions }: WeeklyInput): Report["funnel"] {
  const stages = [
    { label: "运行", count: runs.length },
    { label: "出卡", count: proposed.length },
    { label: "批准", count: decided.filter(({ decision }) => decision !== "reject").length },
    { label: "执行", count: executions.filter(({ ok }) => ok).length },
  ];
  return stages.some(({ count }) => count > 0) ? { stages } : undefined;
}

function creditsOf({ usage, runs, currency }: WeeklyInput): Report["credits"] {
  const runById = new Map(runs.map((run) => [run.run_id, run]));
  const by_purpose: Partial<Record<UsagePurposeBucket, number>> = {};
  let total = 0;
  for (const call of usage) {
    // A call whose run isn't among the week's runs gets no run here, and a call with the purpose
    // "run" then lands in "other".
    const bucket = classifyUsagePurpose(call, runById.get(call.run_id ?? ""));
    by_purpose[bucket] = (by_purpose[bucket] ?? 0) + call.cost_base;
    total += call.cost_base;
  }
  // Leaving out a total of zero also keeps `anomaliesOf` from dividing by it.
  return total > 0 ? { total, by_purpose, currency } : undefined;
}

function anomaliesOf({ runs, executions }: WeeklyInput, credits: Report["credits"]): Report["anomalies"] {
  const failedRuns = runs.filter(({ failed }) => failed).length;
  // `ok` tells how the card ended, so a card counts either as failed or as retried, never as both.
  const failedCards = executions.filter(({ ok }) => !ok).length;
  const retried = executions.filter(({ ok, attempts }) => ok && attempts > 1).length;
  // With a total of 10 and 4 of it in "retry", the share is 0.4, which is above the limit and
  // reads "40%". A share of exactly 0.3 gets no remark.
  const retryShare = credits ? (credits.by_purpose.retry ?? 0) / credits.total : 0;
  const titles = [
    failedRuns > 0 && `${failedRuns} 次运行没跑成`,
    failedCards > 0 && `${failedCards} 张卡批准了，但没执行成`,
    retried > 0 && `${retried} 张卡重试了才执行成`,
    retryShare > COSTLY_RETRY_SHARE && `${Math.round(retryShare * 100)}% 的花费用在了失败后重跑上`,
  ].filter((title) => title !== false);
  return titles.length > 0 ? { items: titles.map((title) => ({ title })) } : undefined;
}

function rapportOf({ decided }: WeeklyInput): Report["rapport"] {
  // Only drafts count here, while the funnel counts decisions on cards of every kind.
  const drafts = decided.filter(({ is_draft }) => is_draft);
  if (drafts.length === 0) return undefined;
  const count = (action: CardFact["decision"]) => drafts.filter(({ decision }) => decision === action).length;
  return {
    approved: count("approve"),
    edited: count("approve_edited"),
    rejected: count("reject"),
    repeat_edits: repeatEdits(drafts),
  };
}

/**
 * Sections that are missing give undefined and are filtered out at the end, so the sentences keep
 * a fixed order. The cost is rounded to three significant digits, and `Number` undoes the exponent
 * that `toPrecision` may write: 1234.5 becomes "1.23e+3" and then 1230.
 */
function summaryOf({ funnel, credits, anomalies, rapport }: Partial<Report>, currency: string): string[] {
  return [
    funnel && `${funnel.stages.map(({ label, count }) => `${label} ${count} 次`).join("，")}。`,
    credits && `模型花费 ${Number(credits.total.toPrecision(3))} ${currency}。`,
    rapport && `稿子原样通过 ${rapport.approved} 张，改过再批 ${rapport.edited} 张，退回 ${rapport.rejected} 张。`,
    ...(anomalies?.items ?? []).map(({ title }) => `${title}。`),
  ].filter((line) => line !== undefined);
}
