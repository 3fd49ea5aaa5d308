import type { JsonObject } from "@plenvaro/contracts";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { CallContext } from "./call.ts";
import type { GatewayOptions } from "./options.ts";

export type Emit = (type: string, ctx: CallContext, payload: JsonObject) => void;

export function createEmit({ eventSink, clock, trace }: GatewayOptions): Emit {
  return (type, { workspace_id, assignment_id, run_id }, payload) => {
    try {
      eventSink({
        schema_version: 1,
        workspace_id,
        type,
        at: clock.now(),
        actor: { kind: "agent", id: assignment_id, run_id },
        correlation: { trace_id: trace?.newTraceId() ?? run_id, run_id },
        payload,
      });
    } catch (error) {
      // An answer that has been paid for still goes to its caller, and the next usage event carries the totals.
      process.emitWarning(`The event "${type}" was not stored: ${messageOf(error)}`);
    }
  };
}
