import { redactOutbound, type EventEnvelope, type JsonObject, type JsonValue } from "@plenvaro/contracts";
import type { RunEvent } from "@plenvaro/contracts/runs";
import { isReadOnlyToolName } from "@plenvaro/contracts/text";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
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

/**
 * What the log keeps of a runtime's event. Any tool that doesn't only read may have been given a draft or its
 * recipients: of its input only the names stay, and of a refusal the first line, since the next ones quote the draft.
 */
export function loggedPayload({ type: _type, ...payload }: RunEvent): object {
  if ("input" in payload && !isReadOnlyToolName(payload.tool)) return { ...payload, input: namesOnly(payload.input) };
  if ("call_id" in payload && "reason" in payload) return { ...payload, reason: payload.reason?.split("\n", 1)[0] };
  return payload;
}

/** Under which assignment an agent's run was started, and on which matter. Nothing for any other id. */
export function readRunStart(brand: Brand, run_id: string): { assignment_id: string; matter_id?: string } | undefined {
  if (run_id.trim() === "") return undefined;
  const [started] = brand.events.read({ run_id, types: ["run.started"], limit: 1 });
  if (started?.actor.kind !== "agent") return undefined;
  return { assignment_id: started.actor.id, matter_id: started.correlation.work_item_id };
}

function namesOnly(input: JsonValue): JsonObject {
  return Object.fromEntries(Object.keys(isJsonObject(input) ? input : {}).map((name) => [name, "[omitted]"]));
}
