/*
 * Reads the times and the event name out of a step's untyped params, and turns durations into ISO
 * instants counted from the `now` it is given. The same readers serve the check at the start and
 * the step itself, which reckons its time afresh when it begins.
 */
import { DAY_MS } from "@plenvaro/contracts/durations";
import { instantOf, isoOf } from "../instants.ts";
import { invalid } from "../schedule-error.ts";
import type { WorkflowStep } from "./workflow.ts";

export function sleepUntil({ params: { until, days, ms } }: WorkflowStep, now: string): string {
  // With several given, `until` wins over `days`, and `days` over `ms`.
  if (typeof until === "string") return isoOf(instantOf(until, "sleep 的 until"));
  if (typeof days === "number") return after(now, days * DAY_MS);
  if (typeof ms === "number") return after(now, ms);
  throw invalid("sleep 步骤要给 ms / days / until 其中之一");
}

export function waitSpec(step: WorkflowStep, now: string): { event: string; until: string | undefined } {
  const { event } = step.params;
  if (typeof event !== "string" || event === "") throw invalid("wait_event 步骤要给 event");
  return { event, until: timeoutAt(step, now) };
}

/**
 * `timeout_ms` wins, even when it is 0. Without either the wait has no end of its own.
 */
export function timeoutAt({ params: { timeout_ms, timeout_days } }: WorkflowStep, now: string): string | undefined {
  if (typeof timeout_ms === "number") return after(now, timeout_ms);
  return typeof timeout_days === "number" ? after(now, timeout_days * DAY_MS) : undefined;
}

/** At the start, so that a mistake reaches whoever starts the workflow, and not a beat days later. */
export function checkStep(step: WorkflowStep, now: string): void {
  if (step.kind === "sleep") sleepUntil(step, now);
  if (step.kind === "wait_event") waitSpec(step, now);
}

export function after(now: string, ms: number): string {
  return isoOf(Date.parse(now) + ms);
}
