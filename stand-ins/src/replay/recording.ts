import { createHash } from "node:crypto";
import { canonicalJson } from "@plenvaro/contracts";
import type { RunEvent, RunRequest, RunResult } from "@plenvaro/contracts/runs";
import { isRecord } from "@quorvane-ai/kiv-util-values";

/** Runs that can be shown again. A recording file holds it as JSON. */
export interface RunRecording {
  schema_version: 1;
  /** At most one for each hash, in the order in which they were first recorded. */
  runs: RecordedRun[];
}

export interface RecordedRun {
  /** Of the request. */
  hash: string;
  /** What the request was, for people who look for a run. */
  digest: { kind: string; workspace_id: string; role_id: string; tools: string[] };
  events: RunEvent[];
  result: RunResult;
  /** The name of the runtime. */
  recorded_by: string;
  recorded_at: string;
}

/** What differs between two requests for the same. */
export const DEFAULT_OMIT: readonly string[] = ["id", "matter_id", "tools.connect_token"];

/** Requests that differ only in the omitted paths have the same hash. */
export function runRequestHash(request: RunRequest, omit: readonly string[]): string {
  const compared = structuredClone(request);
  for (const path of omit) omitPath(compared, path);
  return createHash("sha256").update(canonicalJson(compared)).digest("hex");
}

/** Deletes one member, named by the dotted path to it. Nothing happens where the path leads nowhere. */
export function omitPath(target: object, path: string): void {
  const names = path.split(".");
  const last = names.pop() ?? "";
  let holder: unknown = target;
  for (const name of names) holder = isRecord(holder) && Object.hasOwn(holder, name) ? holder[name] : undefined;
  if (isRecord(holder)) delete holder[last];
}
