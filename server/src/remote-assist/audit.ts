import { appendFileSync } from "node:fs";
import type { AssistAuditEntry } from "@plenvaro/api/routes/cloud/remote-assist";
import { readTextFile } from "@plenvaro/core";
import { writeFileAtomicSync } from "@quorvane-ai/kiv-util-fs";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Report } from "../assembly/server.ts";

export const REMOTE_ASSIST_AUDIT_MAX = 1000;
const APPENDS_BETWEEN_REWRITES = 2000;

export interface AssistAudit {
  push(entry: AssistAuditEntry): void;
  /** Newest first. */
  list(): AssistAuditEntry[];
}

/** One line of JSON for each event. A file that fails is reported and ends no session: the entries stay in memory. */
export function createRemoteAssistAudit(path: string, report: Report, max = REMOTE_ASSIST_AUDIT_MAX): AssistAudit {
  let entries: AssistAuditEntry[] = [];
  let appends = 0;
  /** After a crash in the middle of a line, the next one must not be joined to it. */
  let isTorn = false;
  try {
    const text = readTextFile(path) ?? "";
    entries = text.split("\n").flatMap(entryOf).slice(-max);
    isTorn = text !== "" && !text.endsWith("\n");
  } catch (error) {
    report("reading the audit log of remote assist", error);
  }

  return {
    push(entry) {
      entries.push(entry);
      if (entries.length > max) entries.shift();
      try {
        appendFileSync(path, (isTorn ? "\n" : "") + lineOf(entry), { mode: 0o600 });
        isTorn = false;
        if (++appends <= APPENDS_BETWEEN_REWRITES) return;
        appends = 0;
        writeFileAtomicSync(path, entries.map(lineOf).join(""), { mode: 0o600, dirMode: 0o700 });
      } catch (error) {
        report("writing the audit log of remote assist", error);
      }
    },
    list: () => entries.toReversed(),
  };
}

function lineOf(entry: AssistAuditEntry): string {
  return `${JSON.stringify(entry)}\n`;
}

function entryOf(line: string): AssistAuditEntry[] {
  try {
    const entry: unknown = JSON.parse(line);
    return isRecord(entry) ? [entry as unknown as AssistAuditEntry] : [];
  } catch {
    // Blank, or cut short by a crash.
    return [];
  }
}
