import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { SessionEvent } from "./event.ts";
import type { Session } from "./session.ts";

/** "plugin:", the plugin's name, a slash and the record's name. */
export type PluginRecordType = `plugin:${string}/${string}`;

/** What a plugin keeps in a session's log for itself. Everybody else skips it. */
export interface PluginRecord {
  readonly type: PluginRecordType;
  readonly data: JsonValue;
}

const PLUGIN_RECORD_TYPE = /^plugin:[^/\s][^\s]*\/[^/\s]+$/;

export function assertPluginRecordType(type: string): asserts type is PluginRecordType {
  if (PLUGIN_RECORD_TYPE.test(type)) return;
  throw new Error(`plugin record type "${type}" must be "plugin:", the plugin's name, "/" and the record's name`);
}

/** Commits a record of a plugin. Returns its seq. */
export function appendPluginRecord(session: Session, type: PluginRecordType, data: unknown): SessionSeq {
  return session.appendPluginRecord(type, data);
}

/** The plugin record that an event of a log is, if it is one. */
export function pluginRecordOf(event: SessionEvent): PluginRecord | undefined {
  const { type, data } = event as { type: string; data: unknown };
  return PLUGIN_RECORD_TYPE.test(type) ? ({ type, data } as PluginRecord) : undefined;
}
