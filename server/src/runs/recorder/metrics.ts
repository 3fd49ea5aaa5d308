/*
 * Reduces recorded runs to a fixed set of figures and compares two such sets. The metric table
 * drives the comparison: a metric's key picks the figure, its kind the noise band, and its
 * preferred direction the verdict. The statistics type takes its keys from the same table, so a
 * metric added there has to be computed as well before the code compiles.
 */
import { HARNESS_ERROR_KINDS, type HarnessErrorKind } from "./error-kinds.ts";
import type { Incident, RecordedCall, RecordedRun, RecordedStep } from "./records.ts";

/** All that was recorded of one run. */
export interface RunRecord {
  run: RecordedRun;
  steps: RecordedStep[];
  calls: RecordedCall[];
  incidents: Incident[];
}

/** A "share" lies between 0 and 1; the others are means over the runs. */
export type MetricKind = "share" | "count" | "tokens";

export const HARNESS_METRICS = [
  { key: "completed_share", label: "跑完的占比", kind: "share", better: "higher" },
  { key: "failed_share", label: "没跑成的占比", kind: "share", better: "lower" },
  { key: "exhausted_share", label: "用光预算的占比", kind: "share", better: "lower" },
  { key: "steps_per_run", label: "每次的步数", kind: "count", better: "none" },
  { key: "calls_per_run", label: "每次的工具调用", kind: "count", better: "none" },
  { key: "call_error_share", label: "工具出错的占比", kind: "share", better: "lower" },
  { key: "input_tokens_per_run", label: "每次的输入 token", kind: "tokens", better: "lower" },
  { key: "cache_hit_share", label: "缓存命中率", kind: "share", better: "higher" },
  { key: "mismatch_share", label: "说了没做的占比", kind: "share", better: "lower" },
  { key: "self_check_share", label: "收尾前自查拦下的占比", kind: "share", better: "lower" },
] as const satisfies { key: string; label: string; kind: MetricKind; better: "higher" | "lower" | "none" }[];

export type Metric = (typeof HARNESS_METRICS)[number];

export interface RunStatistics extends Record<Metric["key"], number> {
  runs: number;
  errors_by_kind: Record<HarnessErrorKind, number>;
}

export interface MetricDelta {
  metric: Metric["key"];
  now: number;
  before?: number;
  trend: "up" | "down" | "flat";
  verdict: "better" | "worse" | "same" | "n/a";
}

/** How far a value may move from the one before, and still be noise. */
const FLAT_BANDS: Record<MetricKind, (before: number) => number> = {
  share: () => 0.02,
  // The fixed floor keeps small values from looking like a trend. It rules up to a previous value
  // of 4; from 10 the band is 0.5. For tokens the floor of 100 rules up to 2000.
  count: (before) => Math.max(0.2, before * 0.05),
  tokens: (before) => Math.max(100, before * 0.05),
};

/** A run that is still going counts towards no outcome's share. */
export function statisticsOf(records: readonly RunRecord[]): RunStatistics {
  // Of three runs, one completed, one failed and one running, the completed share is 1/2, while
  // the means per run still divide by 3.
  const outcomes = records.map(({ run }) => run.outcome).filter((outcome) => outcome !== "running");
  const steps = records.flatMap((record) => record.steps);
  const calls = records.flatMap((record) => record.calls);
  // Summed over the steps first, so the cache share is weighted by size: 900 cached of 1000 and 0
  // of 100 give 900/1100, about 0.82, not the mean of 0.45.
  const { input_tokens, cached_tokens } = tokensOf(steps);
  // Counts runs, not incidents: two mismatches in one run weigh as one. Runs still going are in
  // the divisor here.
  const withIncident = (kind: Incident["kind"]): number =>
    shareOf(records, ({ incidents }) => incidents.some((incident) => incident.kind === kind));
  // Each kind gets an entry, even at zero, which the cast to the full record relies on.
  const errors = HARNESS_ERROR_KINDS.map((kind) => [kind, calls.filter((call) => call.error_kind === kind).length]);
  return {
    runs: records.length,
    completed_share: shareOf(outcomes, (outcome) => outcome === "completed"),
    failed_share: shareOf(outcomes, (outcome) => outcome === "failed"),
    exhausted_share: shareOf(outcomes, (outcome) => outcome === "budget_exhausted"),
    steps_per_run: ratio(steps.length, records.length),
    calls_per_run: ratio(calls.length, records.length),
    call_error_share: shareOf(calls, ({ error_kind }) => error_kind !== undefined),
    input_tokens_per_run: ratio(input_tokens, records.length),
    cache_hit_share: ratio(cached_tokens, input_tokens),
    mismatch_share: withIncident("say_do_mismatch"),
    self_check_share: withIncident("say_do_selfcheck"),
    errors_by_kind: Object.fromEntries(errors) as RunStatistics["errors_by_kind"],
  };
}

export function deltasOf(statistics: RunStatistics, previous?: RunStatistics): MetricDelta[] {
  return HARNESS_METRICS.map(({ key: metric, kind, better }) => {
    const now = statistics[metric];
    // Statistics over no runs hold only zeros, which would make any value look like a change, so
    // they count as no previous ones and `before` is left out.
    if (!previous?.runs) return { metric, now, trend: "flat", verdict: "n/a" };
    const before = previous[metric];
    if (Math.abs(now - before) <= FLAT_BANDS[kind](before))
      return { metric, now, before, trend: "flat", verdict: "same" };
    const trend = now > before ? "up" : "down";
    // The direction is still reported, but more or fewer steps are neither good nor bad in
    // themselves.
    if (better === "none") return { metric, now, before, trend, verdict: "same" };
    // A failed share going from 0.10 to 0.15 leaves the band of 0.02, so the trend is "up"; as
    // lower is better, the verdict is "worse".
    return {
      metric,
      now,
      before,
      trend,
      verdict: trend === (better === "higher" ? "up" : "down") ? "better" : "worse",
    };
  });
}

export function tokensOf(steps: readonly RecordedStep[]): Pick<RecordedStep, "input_tokens" | "cached_tokens"> {
  return {
    input_tokens: steps.reduce((sum, step) => sum + step.input_tokens, 0),
    cached_tokens: steps.reduce((sum, step) => sum + step.cached_tokens, 0),
  };
}

function shareOf<Item>(items: readonly Item[], counts: (item: Item) => boolean): number {
  return ratio(items.filter(counts).length, items.length);
}

/**
 * Zero instead of NaN when there is nothing to divide by, so a share of 0 may also mean that there
 * was nothing to count.
 */
function ratio(part: number, whole: number): number {
  return whole === 0 ? 0 : part / whole;
}
