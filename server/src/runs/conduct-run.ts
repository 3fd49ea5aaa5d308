/*
 * Takes one agent run from its logged start to its end. The request and the runtime are prepared
 * first, then the runtime works while its events pass through a single sink to the journal and the
 * matter. Finishing, failing and being stopped all come out as one `RunResult`, which goes to
 * `endRun`. The watchdog doesn't end a run itself: it aborts the run's signal, and a runtime that
 * doesn't react is left behind after a grace period.
 */
import { addAbortListener } from "node:events";
import { setImmediate as nextTurnOfLoop } from "node:timers/promises";
import type { AgentRuntime, RunError, RunEvent, RunResult } from "@plenvaro/contracts/runs";
import { createDirectRuntime, MODEL_STREAMING_STEP } from "@plenvaro/stand-ins/direct";
import type { RunStart } from "@plenvaro/work";
import { messageOf } from "@quorvane-ai/kiv-error";
import { isRecord, waitFor } from "@quorvane-ai/kiv-util-values";
import { endRun } from "./ending/end-run.ts";
import { NO_MODEL } from "./ending/failure-texts.ts";
import { createRunWatchdog, createToolHeartbeat } from "./limits/watchdog.ts";
import type { LiveRun } from "./live/live-run.ts";
import { showEvent } from "./live/matter-lines.ts";
import { buildRunRequest } from "./request/run-request.ts";
import { logRunEvent, RUN_ENDS } from "./run-log.ts";
import { runPort } from "./run-parts.ts";
import { createRunOperations } from "./tools/operations.ts";

/** A runtime that hasn't ended so long after a stop is given up, or its matter could never run again. */
const LONGEST_WIND_DOWN_MS = 30_000;

/** Throws when the start can't be logged, and then nothing has begun. The promise settles at the end, and never fails. */
export function conductRun(run: LiveRun, { fire, message }: Pick<RunStart, "fire" | "message">): Promise<void> {
  const { brand } = run.host;
  // This name is only for the log. The runtime itself is chosen later, in `runtimeFor`.
  const runtime = brand.server.features.find(({ runs }) => runs && "agentRuntime" in runs)?.name ?? "direct";
  const cause = { ...(fire && { origin: "schedule", fire }), ...(message && { message_id: message.id }) };
  const { id: request_id, model, actor } = run;
  // Stands outside the promise chain, so a failure here is thrown straight to the caller.
  logRunEvent(run, "run.started", { request_id, runtime, model, role_id: actor.role_id, ...cause });
  return carryOut(run)
    .catch((error: unknown) => resultOfThrow(run, error))
    .then((result) => endRun(run, result))
    .catch((error: unknown) => brand.server.report(`ending the run ${run.id}`, error));
}

async function carryOut(run: LiveRun): Promise<RunResult> {
  // `Work` writes that the run has started once the start has settled. No line of the run may come before that one.
  await nextTurnOfLoop();
  if (!run.host.models.configured()) return emptyResult(run, "failed", NO_MODEL);
  const watchdog = createRunWatchdog({
    maxMs: run.limits.max_duration_seconds * 1000,
    idleMs: run.limits.idle_timeout_seconds * 1000,
    onFire: (reason) => run.abort(reason),
  });
  // While a tool call is open the heartbeat touches the watchdog, so a long call that sends no
  // events doesn't count as idle.
  const heartbeat = createToolHeartbeat({ touch: () => watchdog.touch() });
  let isOver = false;
  const sink = (event: RunEvent): void => {
    // A runtime that was given up may go on sending events, and these must not reach a matter that
    // has been told its end.
    if (isOver) return;
    watchdog.touch();
    if (event.type === "tool.call") heartbeat.start(event.call_id);
    if (event.type === "tool.result") heartbeat.end(event.call_id);
    takeEvent(run, event);
  };
  try {
    // The wait is bound to the run's signal, so a stop needn't wait until the preparation is
    // through.
    const [request, runtime] = await waitFor(Promise.all([buildRunRequest(run), runtimeFor(run)]), run.signal);
    run.request = request;
    const steering = runtime.capabilities().followup ? run.steering : undefined;
    // A runtime without follow-ups would never read the steering, so it is closed before the run
    // begins.
    if (!steering) run.steering.close();
    // The `await` matters: without it the `finally` block would stop the watchdog and mute the
    // sink as soon as the run had begun.
    return await unlessGivenUp(run, runtime.run(request, sink, run.signal, steering));
  } finally {
    isOver = true;
    watchdog.stop();
    heartbeat.stop();
  }
}

async function unlessGivenUp(run: LiveRun, running: Promise<RunResult>): Promise<RunResult> {
  const givenUp = Promise.withResolvers<RunResult>();
  // With an idle limit of 10 seconds the runtime gets 10 seconds to wind down, with one of 120 it
  // gets 30.
  const patienceMs = Math.min(LONGEST_WIND_DOWN_MS, run.limits.idle_timeout_seconds * 1000);
  let timer: NodeJS.Timeout | undefined;
  // `using` removes the listener when the function is left, however it ends.
  using _listener = addAbortListener(run.signal, () => {
    // The empty result is handed to `resolve` when the time is up. `unref` keeps this timer from
    // holding the process open.
    timer = setTimeout(givenUp.resolve, patienceMs, emptyResult(run, "cancelled")).unref();
  });
  // The race doesn't stop a runtime that loses it, it only stops waiting for it.
  return await Promise.race([running, givenUp.promise]).finally(() => clearTimeout(timer));
}

async function runtimeFor(run: LiveRun): Promise<AgentRuntime> {
  const { brand, models } = run.host;
  const operations = createRunOperations(run);
  const ofFeature = await runPort(brand, "agentRuntime")?.(operations);
  // Used when no feature offers a runtime, or when the one asked returns none.
  return ofFeature ?? createDirectRuntime({ gateway: async () => models.gateway(), operations, clock: brand.clock });
}

function takeEvent(run: LiveRun, event: RunEvent): void {
  // The end is logged from the result, once, when the matter has been told.
  if (RUN_ENDS.some((type) => type === event.type)) return;
  // These steps are neither logged nor shown, but the sink has touched the watchdog already, so
  // streaming still counts as activity.
  if (event.type === "progress" && event.step === MODEL_STREAMING_STEP) return;
  run.journal.take(event);
  showEvent(run, event);
}

function resultOfThrow(run: LiveRun, error: unknown): RunResult {
  // Checked first, so that an error thrown after a stop is told as a cancellation and not reported
  // as a failure.
  if (run.signal.aborted) return emptyResult(run, "cancelled");
  run.host.brand.server.report(`the run ${run.id}`, error);
  // Both fields are taken only in the expected type: a numeric code becomes `internal`, and
  // anything but `true` means not retryable.
  const { code, retryable } = isRecord(error) ? error : {};
  return emptyResult(run, "failed", {
    code: typeof code === "string" ? code : "internal",
    message: messageOf(error),
    retryable: retryable === true,
  });
}

function emptyResult({ id }: LiveRun, status: RunResult["status"], error?: RunError): RunResult {
  const usage = { input_tokens: 0, output_tokens: 0, cached_tokens: 0, tool_calls: 0, seconds: 0, cost_base: 0 };
  return { request_id: id, status, summary: "", outputs: [], usage, error };
}
