/*
 * Narrows the shared event log to one brand: whatever the caller passes, appends are stamped with
 * its workspace id and reads are filtered by it.
 */
import { newTraceId } from "@plenvaro/api";
import { EVENT_SCHEMA_VERSION } from "@plenvaro/kernel";
import type { BrandEvents } from "../brand.ts";
import type { Server } from "../server.ts";

export function brandEvents(
  { eventLog, trace }: Pick<Server, "eventLog" | "trace">,
  workspace_id: string,
): BrandEvents {
  return {
    append({ correlation, ...event }) {
      const trace_id = correlation?.trace_id ?? trace.current() ?? newTraceId();
      const stamp = { workspace_id, schema_version: EVENT_SCHEMA_VERSION, correlation: { ...correlation, trace_id } };
      // The stamp is spread last, so an event can't name another workspace.
      return eventLog.append({ ...event, ...stamp });
    },
    read: (filter) => eventLog.readSync({ ...filter, workspace_id }),
  };
}
