import type { ToolResult, ToolResultCard } from "@quorvane-ai/kiv-tools";
import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";

/** One line that grep has found. */
export interface Match {
  readonly path: string;
  readonly lineNumber: number;
  readonly line: string;
}

/** Tells the model that a result may lack what ripgrep couldn't read. */
export function withComplaint(text: string, complaint: string | undefined): string {
  return complaint === undefined ? text : `${text}\n\n(Some paths could not be searched: ${complaint})`;
}

export function pathsView(paths: readonly string[], total: number, maxBytes: number): JsonObject {
  return capped({ shape: "paths", truncated: paths.length < total, total }, "paths", [...paths], maxBytes);
}

export function matchesView(items: readonly Match[], total: number, maxBytes: number): JsonObject {
  const files = Array.from(
    Map.groupBy(items, ({ path }) => path),
    ([path, matches]) => ({ path, matches: matches.map(({ lineNumber, line }) => ({ lineNumber, line })) }),
  );
  return capped({ shape: "matches", truncated: items.length < total, total }, "files", files, maxBytes);
}

/** The view with the first entries that fit in `maxBytes` of JSON, and with one at least. */
function capped(frame: JsonObject, key: string, entries: JsonValue[], maxBytes: number): JsonObject {
  const whole = { ...frame, [key]: entries };
  if (sizeOf(whole) <= maxBytes) return whole;
  const cut = { ...frame, truncated: true };
  // Each entry is counted with a comma, which the first one doesn't have.
  let size = sizeOf({ ...cut, [key]: [] }) - 1;
  const firstTooMany = entries.findIndex((entry) => (size += sizeOf(entry) + 1) > maxBytes);
  return { ...cut, [key]: firstTooMany === -1 ? entries : entries.slice(0, Math.max(1, firstTooMany)) };
}

function sizeOf(value: JsonValue): number {
  return Buffer.byteLength(JSON.stringify(value));
}

/** The card of a finished search. Its view may have been stored by another version, so it is checked. */
export function presentView({ isError, meta }: ToolResult): ToolResultCard | undefined {
  if (isError || !isJsonObject(meta)) return undefined;
  const { shape, paths, files, truncated, total } = meta;
  if (typeof truncated !== "boolean" || typeof total !== "number") return undefined;
  if (shape === "paths" && Array.isArray(paths) && paths.every((path) => typeof path === "string")) {
    return { card: "search", shape, paths, truncated, total };
  }
  if (shape === "matches" && Array.isArray(files) && files.every(isFileView)) {
    return { card: "search", shape, files, truncated, total };
  }
  return undefined;
}

function isFileView(file: unknown): file is JsonObject {
  if (!isJsonObject(file) || typeof file.path !== "string" || !Array.isArray(file.matches)) return false;
  return file.matches.every(
    (match) => isJsonObject(match) && typeof match.lineNumber === "number" && typeof match.line === "string",
  );
}
