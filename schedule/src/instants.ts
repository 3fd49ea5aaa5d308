import { invalid } from "./schedule-error.ts";

/** With its zone: without one, the same text would be another instant on another computer. */
const INSTANT_RE = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)$/;

/** `label` names the value in the refusal, such as "once 的 at". */
export function instantOf(text: string, label: string): number {
  const ms = INSTANT_RE.test(text) ? Date.parse(text) : NaN;
  if (Number.isNaN(ms)) throw invalid(`${label} 不是 ISO-8601：${text}`);
  return ms;
}

export function isoOf(ms: number): string {
  return new Date(ms).toISOString();
}
