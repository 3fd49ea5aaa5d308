/*
 * Turns the events of a run into records in the store. An event is matched to a handler by its
 * type and to a run by its id; the run's record is read, or begun if there is none, and goes to
 * the handler together with the event's id, time and payload. Handlers put back a changed copy of
 * the run, or add steps, calls and incidents under ids taken from the event. The order of events
 * counts: a call must be opened before its result can close it, and an exhausted budget must be
 * noted before completion for the ending to show it.
 */
import type { EventEnvelope, JsonObject, JsonValue } from "@plenvaro/contracts";
import { PRIOR_CARDS_NOTE, SELF_CHECK_STEP } from "@plenvaro/stand-ins/direct";
import { isCount, isJsonObject } from "@quorvane-ai/kiv-util-values";
import type { Report } from "../../assembly/server.ts";
import { errorKindOf } from "./error-kinds.ts";
import { mismatchesIn, scrubFailureReason, selfCheckIn } from "./findings.ts";
import type { RecorderStore } from "./recorder-store.ts";
import type { Finding, RecordedRun } from "./records.ts";

export interface RecorderOptions {
  store: RecorderStore;
  now(): string;
  /** Of the program that is running. */
  app_version: string;
  /** For a run whose first event names no `role_id`. Its actor is the run's assignment. */
  roleOf?(assignment_id: string): string | undefined;
  report?: Report;
}

/** An event of the log: its payload holds the members of the run event, and its correlation or actor names the run. */
export type LoggedRunEvent = Pick<EventEnvelope, "id" | "type" | "actor" | "payload"> &
  Partial<Pick<EventEnvelope, "at" | "correlation">>;

export interface HarnessRecorder {
  /** Never throws, since recording must not disturb a run. An event that comes again changes nothing. */
  onEvent(event: LoggedRunEvent): void;
}

/** One event, with the run that it belongs to. */
interface Heard {
  store: RecorderStore;
  run: RecordedRun;
  id: string;
  at: string;
  payload: JsonObject;
}

const UNKNOWN_ROLE = "unknown";

/**
 * A type without an entry is ignored. "run.started" needs its empty handler, because `record`
 * leaves before it begins a run when it finds none.
 */
const INTAKE = new Map<string, (heard: Heard) => void>([
  ["run.started", () => undefined],
  ["run.completed", completeRun],
  ["run.failed", failRun],
  ["run.cancelled", ({ store, run }) => store.putRun({ ...run, outcome: "cancelled", stop_reason: "cancelled" })],
  ["budget.exhausted", ({ store, run, payload }) => store.putRun({ ...run, exhausted: textIn(payload.which) })],
  ["model.usage", addStep],
  ["tool.call", openCall],
  ["tool.result", closeCall],
  ["progress", readNote],
  ["proposal.created", markCards],
  ["change.staged", markCards],
]);

/** The gateway and the cards send these also for what is no agent's run, so they begin no record. */
const SENT_OUTSIDE_RUNS = new Set(["model.usage", "budget.exhausted", "change.staged"]);

export function createHarnessRecorder(options: RecorderOptions): HarnessRecorder {
  return {
    onEvent(event) {
      try {
        record(event, options);
      } catch (error) {
        options.report?.(`recording ${event.type}`, error);
      }
    },
  };
}

function record(event: LoggedRunEvent, options: RecorderOptions): void {
  const { store, app_version } = options;
  const { id, type, actor, at = options.now() } = event;
  const payload = isJsonObject(event.payload) ? event.payload : {};
  // The id on the correlation goes before the actor's, and the payload's comes last. An event that
  // names no run is dropped.
  const run_id = event.correlation?.run_id ?? actor.run_id ?? textIn(payload.run_id);
  const take = INTAKE.get(type);
  if (!take || !run_id) return;
  let run = store.getRun(run_id);
  if (!run) {
    if (SENT_OUTSIDE_RUNS.has(type)) return;
    // `textIn` gives an empty string for a missing role, so `||` is needed here for the lookup by
    // assignment to be reached.
    const role_id = textIn(payload.role_id) || (options.roleOf?.(actor.id) ?? UNKNOWN_ROLE);
    // The run starts at the time of the first event that begins a record, even where that is not
    // "run.started".
    run = { run_id, role_id, app_version, started_at: at, outcome: "running", stop_reason: "", cards: false };
    store.putRun(run);
  }
  take({ store, run, id, at, payload });
}

function completeRun(heard: Heard): void {
  const { store, run, payload } = heard;
  const outputs = objectsIn(payload.outputs);
  const cards = run.cards || outputs.some(({ kind }) => kind === "draft" || kind === "staged_change");
  store.putRun({ ...run, cards, ...endingOf(heard) });
  const answer = outputs.flatMap(({ kind, text }) => (kind === "answer" ? textIn(text) : [])).join("\n");
  // `run` is still the copy from before the update, so the check gets the `cards` worked out
  // above.
  if (answer !== "") file(heard, mismatchesIn(answer, store.callsOf(run.run_id), cards));
}

function endingOf({ run, payload }: Heard): Pick<RecordedRun, "outcome" | "stop_reason"> {
  if (payload.status === "cancelled") return { outcome: "cancelled", stop_reason: "cancelled" };
  // `exhausted` is an empty string when the event named no budget, so only undefined means that
  // none ran out. With "tokens" the stop reason is "tokens"; with an empty string it is
  // "budget_exhausted".
  if (run.exhausted === undefined) return { outcome: "completed", stop_reason: "completed" };
  return { outcome: "budget_exhausted", stop_reason: run.exhausted || "budget_exhausted" };
}

function failRun({ store, run, payload: { error } }: Heard): void {
  const code = (isJsonObject(error) && textIn(error.code)) || "failed";
  // These two codes are outcomes themselves. Another code, or none, gives "failed", and the stop
  // reason still carries the scrubbed code.
  const outcome = code === "cancelled" || code === "budget_exhausted" ? code : "failed";
  store.putRun({ ...run, outcome, stop_reason: scrubFailureReason(code) });
}

/** That a call didn't really succeed is seen only when its result goes to the model, one step later. */
function addStep({ store, run: { run_id }, id, payload }: Heard): void {
  if (payload.kind !== "completion") return;
  const tokens = { input_tokens: countIn(payload.input_tokens), cached_tokens: countIn(payload.cached_tokens) };
  store.addStep({ id, run_id, ...tokens });
  for (const soft of objectsIn(isJsonObject(payload.step) ? payload.step.soft_fails : undefined)) {
    const call = store.latestCall(run_id, textIn(soft.id));
    // The status stays "ok" and only the error kind tells of the soft failure. A call that is
    // pending or has failed is left as it is.
    if (call?.status === "ok") store.reviseCall({ ...call, error_kind: "soft_failure", soft_kind: textIn(soft.kind) });
  }
}

function openCall({ store, run: { run_id }, id, payload }: Heard): void {
  store.addCall({ id, run_id, call_id: textIn(payload.call_id), tool: textIn(payload.tool), status: "pending" });
}

function closeCall({ store, run, payload }: Heard): void {
  const call = store.latestCall(run.run_id, textIn(payload.call_id));
  // A result is dropped when no call has its id, or when the latest one with that id is already
  // closed, so the first result stands.
  if (call?.status !== "pending") return;
  const status = textIn(payload.status);
  // On success this is `false`, which spreads to nothing, so no error kind is written.
  const failure = status !== "ok" && { error_kind: errorKindOf(status, textIn(payload.reason)) };
  store.reviseCall({ ...call, status, ...failure });
}

function readNote(heard: Heard): void {
  const { step, note } = heard.payload;
  if (step !== SELF_CHECK_STEP) return;
  // The self-check step also brings this fixed note, which is no finding: it says that cards count
  // for the run.
  if (note === PRIOR_CARDS_NOTE) return markCards(heard);
  const finding = selfCheckIn(textIn(note));
  if (finding) file(heard, [finding]);
}

function markCards({ store, run }: Heard): void {
  store.putRun({ ...run, cards: true });
}

function file({ store, run: { run_id }, id, at }: Heard, findings: readonly Finding[]): void {
  // The next number less one is the last step filed. It is 0 before the first step, and the
  // incident then carries no step.
  const step = store.nextStepNo(run_id) - 1;
  for (const [index, finding] of findings.entries()) {
    // The index keeps several findings of one event apart, as in "e7/0" and "e7/1". A repeated
    // event gives the same ids again, which `addIncident` skips.
    store.addIncident({ id: `${id}/${index}`, run_id, at, ...finding, ...(step > 0 && { step }) });
  }
}

/**
 * A missing value and one of another type both become an empty string, so callers test for that
 * and not for undefined.
 */
function textIn(value: JsonValue | undefined): string {
  return typeof value === "string" ? value : "";
}

function countIn(value: JsonValue | undefined): number {
  return isCount(value) ? value : 0;
}

function objectsIn(value: JsonValue | undefined): JsonObject[] {
  return Array.isArray(value) ? value.filter(isJsonObject) : [];
}
