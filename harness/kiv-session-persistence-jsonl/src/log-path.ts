import { join } from "node:path";
import { SESSION_FORMAT_VERSION, type SessionHeader } from "@quorvane-ai/kiv-session";
import { type Compression, generationLogFilename } from "./generation-name.ts";

/** A directory of session logs: `<root>/<project>/<session>/v4.jsonl`. */
export interface LogTree {
  /** An absolute path. */
  readonly root: string;
  readonly compression: Compression;
}

const UNSAFE = /[^A-Za-z0-9._-]/g;
/** With the dashes around it, the longest name that file systems take. */
const MAX_KEY_LENGTH = 251;
/** Project keys begin with a dash, so no working directory leads here. */
const PROJECT_WITHOUT_DIRECTORY = "no-directory";

/**
 * The directory name for the sessions of a working directory. Several directories can share one: whose session it is,
 * its header tells.
 */
export function projectKey(cwd: string): string {
  if (cwd === "") throw new Error("cannot encode an empty project path");
  const key = cwd
    .replace(/[/\\:]+/g, "-")
    .replace(UNSAFE, escapeUnit)
    .replace(/^-+/, "");
  return `--${(key || "root").slice(0, MAX_KEY_LENGTH)}--`;
}

/** The directory name of a session. Stored logs depend on it: it never changes. */
export function encodeSegment(id: string): string {
  if (id === "") throw new Error("cannot encode an empty path segment");
  return id === "." || id === ".." ? id.replaceAll(".", escapeUnit) : id.replace(UNSAFE, escapeUnit);
}

/** Where the log of a session is in one version of the format. */
export function generationLogPath({ root, compression }: LogTree, { id, cwd }: SessionHeader, version: number): string {
  const project = cwd === undefined ? PROJECT_WITHOUT_DIRECTORY : projectKey(cwd);
  return join(root, project, encodeSegment(id), generationLogFilename(version, compression));
}

/** Where a session is written. */
export function logPath(tree: LogTree, header: SessionHeader): string {
  return generationLogPath(tree, header, SESSION_FORMAT_VERSION);
}

function escapeUnit(unit: string): string {
  return `~${unit.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")}`;
}
