import { redactOutbound, redactOutboundText, type ApprovalItem, type EventActor } from "@plenvaro/contracts";
import type { RunEvent } from "@plenvaro/contracts/runs";
import { MODEL_RETRY_STEP, MODEL_SWITCH_STEP } from "@plenvaro/stand-ins/direct";
import type { MatterEvent, MatterEventInput } from "@plenvaro/work";
import { runHooks } from "../run-parts.ts";
import type { LiveRun } from "./live-run.ts";

export const RUNTIME_ACTOR: EventActor = { kind: "system", id: "runtime" };

type Line = Omit<MatterEventInput, "actor" | "run_id"> & { actor?: EventActor };

/** A line about the run on its matter's timeline. */
export function tellMatter({ id, matter, host }: LiveRun, line: Line): MatterEvent {
  const text = redactOutboundText("answer", line.text);
  return host.work.appendEvent(matter.id, { actor: RUNTIME_ACTOR, ...line, text, run_id: id });
}

/** Once for each card, however often the run reworks it. */
export function attachCard(run: LiveRun, { id, title }: Pick<ApprovalItem, "id" | "title">): void {
  if (run.cardIds.has(id)) return;
  run.cardIds.add(id);
  run.host.work.linkRunCard({ matter_id: run.matter.id, run_id: run.id }, id);
  run.replyActions.cards([id], run.actor.assignment_id);
  tellMatter(run, { kind: "card", text: title, actor: { kind: "agent", id: run.id }, approval_item_id: id });
}

/** The agent's words without the tags that features have asked it for. */
export async function shownText({ host }: LiveRun, text: string): Promise<string> {
  let shown = text;
  for (const withoutTags of runHooks(host.brand, "shownText")) {
    try {
      shown = await withoutTags(shown);
    } catch (error) {
      // An answer with a tag in it is better than none.
      host.brand.server.report("taking tags out of an answer", error);
    }
  }
  return shown.trim();
}

/** Brings what people see of a live run up to date. */
export function showEvent(run: LiveRun, event: RunEvent): void {
  if (event.type === "text.delta") run.partial.text(`${redactOutboundText("answer", event.text)}\n\n`);
  if (event.type === "tool.call") run.steps.begin(event.call_id, event.tool, redactOutbound("answer", event.input));
  if (event.type === "tool.result") {
    run.steps.end(event.call_id, event.status, event.reason && redactOutboundText("answer", event.reason));
    run.seen.push(...(event.provenance_added ?? []));
  }
  if (event.type !== "progress") run.retryLine = undefined;
  else if (event.step === MODEL_SWITCH_STEP) tellMatter(run, { kind: "status", text: event.note });
  else if (event.step === MODEL_RETRY_STEP) showRetry(run, redactOutboundText("answer", event.note));
}

/** One step takes one line, however often it is retried. */
function showRetry(run: LiveRun, text: string): void {
  const attempts = (run.retryLine?.attempts ?? 0) + 1;
  const line = { text, retrying: { attempts } };
  const revised = run.retryLine && run.host.work.reviseRetrying(run.matter.id, run.retryLine.id, line);
  run.retryLine = { id: (revised ?? tellMatter(run, { kind: "status", ...line })).id, attempts };
}
