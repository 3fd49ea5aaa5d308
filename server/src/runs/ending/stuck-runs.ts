import type { EventEnvelope } from "@plenvaro/contracts";
import type { RunError } from "@plenvaro/contracts/runs";
import type { Matter, MatterEvent } from "@plenvaro/work";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { RunHost } from "../create-runtime.ts";
import { RUNTIME_ACTOR } from "../live/matter-lines.ts";
import { RUN_ENDS } from "../run-log.ts";
import { failureLine, INTERRUPTED, runFailureText } from "./failure-texts.ts";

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
  // A later line can name an earlier run, as the note about a held send does.
  const run_id = (timeline.findLast(({ kind }) => kind === "run") ?? timeline.findLast((line) => line.run_id))?.run_id;
  if (run_id === undefined || timeline.some((line) => line.run_id === run_id && showsOutcome(line))) return;
  const last = brand.events.read({ run_id, types: ["run.started", ...RUN_ENDS] }).at(-1);
  const failure = last && failureIn(last);
  if (!failure) return;
  if (last.type === "run.started") {
    const { actor, subject, correlation } = last;
    brand.events.append({ type: "run.failed", actor, subject, correlation, payload: { error: { ...INTERRUPTED } } });
  }
  const failed = { code: failure.code, retryable: true };
  work.appendEvent(id, { kind: "status", text: failureLine(failure), actor: RUNTIME_ACTOR, run_id, failed });
  if (RAW_FAILURE.test(context.summary)) work.updateSummary(id, { run_summary: runFailureText(failure) });
}

function showsOutcome({ kind, failed, blocked }: MatterEvent): boolean {
  return kind === "agent_message" || failed !== undefined || blocked !== undefined;
}

/** By the last that the log has of a run's start and end. Nothing for a run that ended without failing. */
function failureIn(last: EventEnvelope): Pick<RunError, "code" | "message"> | undefined {
  if (last.type === "run.started") return INTERRUPTED;
  if (last.type !== "run.failed") return undefined;
  const { code, message } = isRecord(last.payload) && isRecord(last.payload.error) ? last.payload.error : {};
  return { code: typeof code === "string" ? code : "internal", message: typeof message === "string" ? message : "" };
}
