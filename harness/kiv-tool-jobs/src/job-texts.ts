import type { JobRead, JobView } from "@quorvane-ai/kiv-jobs";
import { trimLeadingPartialUtf8, trimTrailingPartialUtf8 } from "@quorvane-ai/kiv-output-retention";

const size = (text: string): number => Buffer.byteLength(text);

/** What the model reads of a job's new output, and then its result. */
export function renderRead({ chunks, lossy, result, job }: JobRead): string {
  const visible = chunks.filter(({ channel }) => channel !== "log");
  const textOf = (isError: boolean): string =>
    visible.flatMap(({ channel, text }) => ((channel === "stderr") === isError ? [text] : [])).join("");
  const errors = textOf(true);
  const paths = job.output.spillPaths?.join(", ") ?? "(unavailable)";
  const hasGap = lossy || visible.some(({ gapBefore }) => gapBefore);
  return joinLines([
    textOf(false),
    errors && `[stderr]\n${errors}`,
    hasGap ? `[some output was dropped from memory; full output: ${paths}]` : "",
    result ?? "",
  ]);
}

/** Begins each text on a line of its own. */
export function joinLines(texts: readonly string[]): string {
  return texts.filter(Boolean).reduce((all, text) => (all === "" || all.endsWith("\n") ? all : `${all}\n`) + text, "");
}

export function statusOf({ status, detail }: JobView): string {
  return detail === undefined ? status : `${status}, ${detail}`;
}

/** Keeps the suffix, and as much of the content's end as the budget leaves. */
export function fitWithSuffix(content: string, suffix: string, budget: number | undefined, marker: string): string {
  if (budget === undefined || size(content + suffix) <= budget) return content + suffix;
  const fixed = (content.endsWith(marker.trimStart()) ? "" : marker) + suffix;
  return size(fixed) >= budget ? tailOf(fixed, budget) : tailOf(content, budget - size(fixed)) + fixed;
}

/** The notice that carries a job's output. Nothing when that would be too long. */
export function inlineNotice(job: JobView, output: string, inlineBudget: number): string | undefined {
  const head = `background job ${job.id}${detailOf(job)}`;
  const text = output === "" ? `${head}. No new output.` : `${head}. Output:\n${output.replace(/\n$/, "")}`;
  return size(text) <= Math.min(inlineBudget, job.outputLimitBytes ?? Infinity) ? text : undefined;
}

/** The notice that points to the tool. The less room there is, the more it keeps to the job's id and what to do. */
export function fittedNotice(job: JobView): string {
  const { outputLimitBytes: budget = Infinity } = job;
  const prefix = `background job ${job.id}`;
  const complete = `${prefix}${detailOf(job)}. Read its output with job_output.`;
  if (size(complete) <= budget) return complete;
  const action = "\nDone; job_output.";
  const ending = `\n[notice truncated]${action}`;
  const room = budget - size(prefix + ending);
  if (room >= 0) return prefix + headOf(detailOf(job), room) + ending;
  const shorter = [prefix + action, "background job ended; use job_list for id."];
  return shorter.find((text) => size(text) <= budget) ?? headOf("job_list", budget);
}

function detailOf(job: JobView): string {
  return ` (${job.kind}: ${shortLabel(job)}) ended: ${statusOf(job)}`;
}

/** A command can be a whole script. */
export function shortLabel({ label }: JobView): string {
  const head = headOf(label.replaceAll(/\s+/g, " "), 120);
  return size(label) > 120 ? `${head}…` : head;
}

function headOf(text: string, bytes: number): string {
  return Buffer.from(trimTrailingPartialUtf8(Buffer.from(text).subarray(0, bytes))).toString();
}

function tailOf(text: string, bytes: number): string {
  const whole = Buffer.from(text);
  return Buffer.from(trimLeadingPartialUtf8(whole.subarray(Math.max(0, whole.length - bytes)))).toString();
}
