import { redactOutbound, type EventEnvelope, type JsonObject } from "@plenvaro/contracts";
import type { Brand } from "../assembly/brand.ts";
import type { LiveRun } from "./live/live-run.ts";

/** One of these is the last event of a run. */
export const RUN_ENDS = ["run.completed", "run.failed", "run.cancelled"] as const;

/** The log can't be changed afterwards, so nothing enters it unredacted. */
export function logRunEvent(run: LiveRun, type: string, payload: object): EventEnvelope {
  const { id: run_id, actor, matter, host } = run;
  return host.brand.events.append({
    type,
    actor: { kind: "agent", id: actor.assignment_id, run_id },
    subject: { type: "matter", id: matter.id },
    correlation: { trace_id: run.trace_id, run_id, work_item_id: matter.id },
    payload: redactOutbound("answer", payload as JsonObject),
  });
}

/** Under which assignment an agent's run was started, and on which matter. Nothing for any other id. */
export function readRunStart(brand: Brand, run_id: string): { assignment_id: string; matter_id?: string } | undefined {
  if (run_id.trim() === "") return undefined;
  const [started] = brand.events.read({ run_id, types: ["run.started"], limit: 1 });
  if (started?.actor.kind !== "agent") return undefined;
  return { assignment_id: started.actor.id, matter_id: started.correlation.work_item_id };
}
