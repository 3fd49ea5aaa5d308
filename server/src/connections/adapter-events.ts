import type { AdapterEventSink } from "@plenvaro/connect-adapter";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import type { Brand } from "../assembly/brand.ts";

/** A mailbox that can't be reached fails every minute: the log gets the same failure once in this time. */
const QUIET_MS = HOUR_MS;

export function eventSinkOf(brand: Brand): AdapterEventSink {
  const lastMs = new Map<string, number>();
  return {
    emit({ type, at, assignment_id, payload }) {
      const nowMs = Date.parse(at);
      if (type === "connect.execute_failed") {
        const key = JSON.stringify([payload.action_id, payload.code]);
        if (nowMs - (lastMs.get(key) ?? -Infinity) < QUIET_MS) return;
        lastMs.set(key, nowMs);
      }
      brand.events.append({
        type,
        actor: { kind: "system", id: "connections" },
        ...(assignment_id !== undefined && { subject: { type: "assignment", id: assignment_id } }),
        payload,
      });
    },
  };
}
