/*
 * Brings a run to its end: its matter is told what came of it, the `afterRun` hooks get the
 * result, and the log gets the closing event. `endRun` first settles the result and what the run
 * lacks, then takes its steps one after another, each under a time limit. A step that fails or
 * hangs is reported, and the next one still runs. The status decides what the matter hears:
 * answers, a failure line or a stopped line. The agent's own words go through `tellWords`, and
 * `logEnd` works from the same settled result.
 */
import { redactOutboundText, type JsonObject } from "@plenvaro/contracts";
import { splitNextSuggestion, type RunError, type RunResult } from "@plenvaro/contracts/runs";
import { humanizeToolNames, replyHeadline } from "@plenvaro/stand-ins/direct";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { work } from "../../work/feature.ts";
import type { LiveRun } from "../live/live-run.ts";
import { shownText, tellMatter } from "../live/matter-lines.ts";
import { logRunEvent } from "../run-log.ts";
import { runHooks } from "../run-parts.ts";
import { lackOf, tellBlocked } from "./blocked-run.ts";
import { failureLine, INTERRUPTED, stoppedLine } from "./failure-texts.ts";

/** A step that hangs must not keep the matter from its next run. */
const LONGEST_STEP_MS = 60_000;
/**
 * Stands in when a failed result has no error, both in the matter and in the log. Its code has no
 * text of its own in failure-texts.ts, so the person reads the general one and not this English
 * message.
 */
const UNEXPLAINED: RunError = { code: "internal", message: "The runtime gave no reason.", retryable: true };

/**
 * The matter is told first and the log last. So a kill in between loses no answer, and whoever hears of the end finds
 * all that belongs to it.
 */
export async function endRun(run: LiveRun, ended: RunResult): Promise<void> {
  run.steering.close();
  // A run that the server's shutdown cancels was not stopped by a person. It becomes a retryable
  // failure here, before anything is told, so the matter, the hooks and the log all take it as
  // `interrupted`.
  const isCutOff = ended.status === "cancelled" && run.stopCause === "shutdown";
  const result: RunResult = isCutOff ? { ...ended, status: "failed", error: INTERRUPTED } : ended;
  const { request, turns } = run;
  const block = lackOf(run, result);
  // These are functions, so that none starts before the one ahead is over and a throw lands in the
  // loop's `catch`. The setup card is left out for a run with a stop cause, even if something was
  // missing.
  const steps = [
    () => tellOutcome(run, result),
    () => block && run.stopCause === undefined && tellBlocked(run, block),
    ...runHooks(run.host.brand, "afterRun").map((step) => () => request && step({ request, result, turns })),
  ];
  for (const step of steps) {
    try {
      // The limit ends only the waiting. The step gets no signal, so one that is given up after 60
      // seconds may still finish while later steps run.
      await waitFor(Promise.resolve<unknown>(step()), AbortSignal.timeout(LONGEST_STEP_MS));
    } catch (error) {
      run.host.brand.server.report(`after the run ${run.id}`, error);
    }
  }
  logEnd(run, result);
}

async function tellOutcome(run: LiveRun, result: RunResult): Promise<void> {
  // A paused run ends without a word here. Any other cancelled run gets a stopped line.
  if (result.status === "cancelled") return run.stopCause === "paused" ? undefined : tellStopped(run);
  // The reply is undefined also when each answer came out empty. A failed run then shows the
  // digest of its partial work instead.
  const reply = await tellAnswers(run, result);
  if (result.status === "failed") {
    // The failure's line comes last: it is what the person acts on.
    const found = reply === undefined ? run.partial.digest() : undefined;
    if (found !== undefined) await tellWords(run, found);
    const { code, message, retryable } = result.error ?? UNEXPLAINED;
    tellMatter(run, { kind: "status", text: failureLine({ code, message }), failed: { code, retryable } });
    return;
  }
  const summary = redactOutboundText("answer", replyHeadline(reply, []) ?? result.summary);
  run.host.work.onRunCompleted({ matter_id: run.matter.id, run_id: run.id, summary });
}

/** Gives the last of them. A run that was steered may have answered more than once. */
async function tellAnswers(run: LiveRun, { outputs }: RunResult): Promise<string | undefined> {
  let last: string | undefined;
  const answers = outputs.filter((output) => output.kind === "answer");
  for (const answer of answers) {
    const isLast = answer === answers.at(-1);
    const more = isLast ? { actions: run.replyActions.actions(), service_offer: await serviceOffer(run) } : {};
    // An answer that comes out empty doesn't wipe the one before it: after "A" and then an empty
    // text, the reply is still "A", and the summary is taken from that.
    last = (await tellWords(run, answer.text, more)) ?? last;
  }
  return last;
}

async function serviceOffer({ host: { brand }, request }: LiveRun): Promise<JsonObject | undefined> {
  try {
    return request && (await brand.server.shared(work).serviceOffer?.(brand, request));
  } catch (error) {
    // The answer counts, and not what might have gone with it.
    brand.server.report("finding a service to offer", error);
    return undefined;
  }
}

/**
 * The line goes first, because with a digest it says that the findings are below. A failed run has
 * it the other way round.
 */
async function tellStopped(run: LiveRun): Promise<void> {
  const digest = run.partial.digest();
  tellMatter(run, { kind: "status", text: stoppedLine(run.stopCause ?? "user", run.limits, digest !== undefined) });
  if (digest !== undefined) await tellWords(run, digest);
}

async function tellWords(
  run: LiveRun,
  words: string,
  { actions = [], service_offer }: { actions?: JsonObject[]; service_offer?: JsonObject | undefined } = {},
): Promise<string | undefined> {
  // The suggestion for a next step is split off and sent as its own member. The text that is
  // returned is without it, and if nothing else is left, nothing is told.
  const { text, next } = splitNextSuggestion(humanizeToolNames(await shownText(run, words), []));
  if (text === "") return undefined;
  const actor = { kind: "agent", id: run.actor.assignment_id } as const;
  const next_suggestion = next && redactOutboundText("answer", next);
  tellMatter(run, {
    kind: "agent_message",
    text,
    actor,
    next_suggestion,
    ...(actions.length > 0 && { actions }),
    ...(service_offer && { service_offer }),
  });
  return text;
}

function logEnd(run: LiveRun, result: RunResult): void {
  const { journal, stopCause = "user" } = run;
  const { status, usage, error: { code, message, retryable } = UNEXPLAINED } = result;
  // Flushed first, so that what the journal still holds goes out ahead of the event that closes
  // the run.
  journal.flush();
  if (status === "failed") {
    logRunEvent(run, "run.failed", { error: { code, message: journal.hide(message), retryable } });
  } else if (status === "cancelled") {
    logRunEvent(run, "run.cancelled", { reason: stopCause, usage });
  } else {
    const outputs = result.outputs.map((output) => journal.hideOutput(output));
    logRunEvent(run, "run.completed", { status, usage, outputs, summary: journal.hide(result.summary) });
  }
}
