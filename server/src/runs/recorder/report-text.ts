/*
 * Puts recorded runs and their statistics into short text for a reader. `table` writes one row for
 * each metric, with its value and its change, and a last row with the errors by kind; `listRuns`
 * joins runs with the token sums of their steps; `callsText` shows calls as tool names with a mark
 * behind each.
 */
import { HARNESS_ERROR_KIND_ZH, HARNESS_ERROR_KINDS } from "./error-kinds.ts";
import { HARNESS_METRICS, tokensOf, type MetricDelta, type MetricKind, type RunStatistics } from "./metrics.ts";
import type { RecorderStore } from "./recorder-store.ts";
import type { RecordedCall, RecordedRun } from "./records.ts";

export interface RunListRow extends Omit<RecordedRun, "cards" | "exhausted"> {
  steps: number;
  input_tokens: number;
  cached_tokens: number;
}

type CallFacts = Pick<RecordedCall, "tool" | "status" | "error_kind" | "soft_kind">;

/**
 * A share of 0.125 reads "12.5%", a count of 2 reads "2.0", and 1234.5 tokens read "1,235".
 */
const FORMATS: Record<MetricKind, (value: number) => string> = {
  share: (value) => `${(value * 100).toFixed(1)}%`,
  count: (value) => value.toFixed(1),
  tokens: (value) => Math.round(value).toLocaleString("en-US"),
};
const TRENDS = { up: "↑", down: "↓", flat: "持平" };
/**
 * The comma belongs to the text, so a verdict that says nothing leaves no stray mark in the cell.
 */
const VERDICTS = { better: "，变好", worse: "，变差", same: "", "n/a": "" };
const NOTHING = "—";

/** The rows of a Markdown table. */
export function table(statistics: RunStatistics, deltas: readonly MetricDelta[]): string[] {
  const errors = HARNESS_ERROR_KINDS.map((kind) => `${HARNESS_ERROR_KIND_ZH[kind]} ${statistics.errors_by_kind[kind]}`);
  return [
    "| 指标 | 这一段 | 和上一份比 |",
    "|---|---:|---|",
    ...HARNESS_METRICS.map(({ key, label, kind }) => {
      const delta = deltas.find(({ metric }) => metric === key);
      return `| ${label} | ${FORMATS[kind](statistics[key])} | ${deltaCell(delta, kind)} |`;
    }),
    `| 出错按类别 | ${errors.join("，")} | |`,
  ];
}

/** The newest first. */
export function listRuns(store: RecorderStore, limit = 30): RunListRow[] {
  return store.recentRuns(limit).map(({ cards: _cards, exhausted: _exhausted, ...run }) => {
    const steps = store.stepsOf(run.run_id);
    // An empty stop reason means that the run goes on, so the row says so instead of staying
    // blank.
    return { ...run, stop_reason: run.stop_reason || "还在跑", steps: steps.length, ...tokensOf(steps) };
  });
}

/**
 * A finished call of `a` and a pending one of `b` give "a✓ b…"; an empty list gives the dash.
 */
export function callsText(calls: readonly CallFacts[]): string {
  return calls.map((call) => call.tool + markOf(call)).join(" ") || NOTHING;
}

function markOf({ status, error_kind, soft_kind }: CallFacts): string {
  if (status === "pending") return "…";
  if (status !== "ok") return `✗${error_kind ? HARNESS_ERROR_KIND_ZH[error_kind] : "错"}`;
  // A soft failure keeps the status "ok", so the error kind has to be looked at before the tick is
  // given.
  if (error_kind !== "soft_failure") return "✓";
  return `⚠${HARNESS_ERROR_KIND_ZH.soft_failure}${soft_kind === "needs_user" ? "（要用户补）" : ""}`;
}

function deltaCell(delta: MetricDelta | undefined, kind: MetricKind): string {
  // With no earlier value there is nothing to compare, whether the delta is missing or only its
  // `before`.
  if (delta?.before === undefined) return NOTHING;
  return `${TRENDS[delta.trend]}（之前 ${FORMATS[kind](delta.before)}${VERDICTS[delta.verdict]}）`;
}
