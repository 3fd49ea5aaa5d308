import type { EventEnvelope, JsonObject } from "@plenvaro/contracts";
import type { RunError } from "@plenvaro/contracts/runs";
import { matterRunStateOf, type Matter, type MatterEvent } from "@plenvaro/work";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { RunHost } from "../create-runtime.ts";
import { RUNTIME_ACTOR } from "../live/matter-lines.ts";
import { RUN_ENDS } from "../run-log.ts";
import { failureLine, INTERRUPTED, isStoppedLine, runFailureText } from "./failure-texts.ts";

type RunEndEvent = { type: (typeof RUN_ENDS)[number]; payload: JsonObject };

/** A run whose every line lies further back than this has been followed by much else, and needs no word any more. */
const NEWEST_ENTRIES = 50;
/** A summary that is an error's own text. */
const RAW_FAILURE = /^(?:\w*Error\b|[a-z]+(?:_[a-z]+)+: |HTTP \d{3}\b|运行失败)/;

/** Tells each open matter whose last run was cut off, or failed without a word. No such run is started again. */
export function repairStuckRuns(host: Pick<RunHost, "brand" | "work">): void {
  for (const matter of host.work.listMatters({ status: ["open", "waiting"], archived: false })) {
    try {
      repair(host, matter);
    } catch (error) {
      host.brand.server.report(`repairing the matter ${matter.id}`, error);
    }
  }
}

function repair({ brand, work }: Pick<RunHost, "brand" | "work">, { id, context }: Matter): void {
  const { timeline } = work.timelinePage(id, { limit: NEWEST_ENTRIES });
  const { run_id } = matterRunStateOf(timeline);
  if (run_id === undefined) return;
  const last = brand.events.read({ run_id, types: ["run.started", ...RUN_ENDS] }).at(-1);
  if (!last) return;
  const told = toldEndIn(timeline.filter((line) => line.run_id === run_id));
  if (last.type === "run.started") {
    const { actor, subject, correlation } = last;
    brand.events.append({ actor, subject, correlation, ...(told ?? failedWith(INTERRUPTED)) });
  }
  const failure = told ? undefined : failureIn(last);
  if (!failure) return;
  const failed = { code: failure.code, retryable: true };
  work.appendEvent(id, { kind: "status", text: failureLine(failure), actor: RUNTIME_ACTOR, run_id, failed });
  if (RAW_FAILURE.test(context.summary)) work.updateSummary(id, { run_summary: runFailureText(failure) });
}

/** The end that a run's lines have told its matter of. A kill may have kept it from the log, which hears of it last. */
function toldEndIn(lines: MatterEvent[]): RunEndEvent | undefined {
  const failure = lines.find(({ failed }) => failed);
  if (failure?.failed) return failedWith({ ...failure.failed, message: failure.text });
  if (lines.some(({ kind, text }) => kind === "status" && isStoppedLine(text))) {
    return { type: "run.cancelled", payload: {} };
  }
  if (!lines.some(({ kind, blocked }) => kind === "agent_message" || blocked)) return undefined;
  return { type: "run.completed", payload: { status: "completed", outputs: [], summary: "" } };
}

function failedWith({ code, message, retryable }: RunError): RunEndEvent {
  return { type: "run.failed", payload: { error: { code, message, retryable } } };
}

/** By the last that the log has of a run's start and end. Nothing for a run that ended without failing. */
function failureIn(last: EventEnvelope): Pick<RunError, "code" | "message"> | undefined {
  if (last.type === "run.started") return INTERRUPTED;
  if (last.type !== "run.failed") return undefined;
  const { code, message } = isRecord(last.payload) && isRecord(last.payload.error) ? last.payload.error : {};
  return { code: typeof code === "string" ? code : "internal", message: typeof message === "string" ? message : "" };
}
