import { realpathSync } from "node:fs";
import { type SessionHeader, SessionId, SessionPersistenceCorruptionError } from "@quorvane-ai/kiv-session";
import { sessionFormatCatalog } from "@quorvane-ai/kiv-session-format-catalog";
import { isCount, isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { corruptLog, isErrno, unsupportedVersion } from "./log-errors.ts";
import { generationLogPath, type LogTree } from "./log-path.ts";

export interface HeaderLine {
  readonly value: JsonObject;
  readonly header: SessionHeader;
}

/** Reads the first line of the log at `path`. */
export function parseHeaderRecord(line: string, path: string): HeaderLine {
  const value = parseJson(line, path);
  if (!isJsonObject(value)) throw corruptLog("first line is not a JSON object", path);
  if (!isCount(value.version)) throw corruptLog("header version is not a non-negative safe integer", path);
  const reading = sessionFormatCatalog.readHeader(value);
  if (reading.status === "current" && value.type === "session") return { value, header: reading.header };
  if (reading.status === "current" || reading.status === "malformed") {
    const cause = "error" in reading ? reading.error : undefined;
    throw corruptLog("first line is not a session header", path, cause);
  }
  const id = SessionId(typeof value.id === "string" ? value.id : "");
  throw unsupportedVersion(id, value.version, path);
}

function parseJson(line: string, path: string): unknown {
  try {
    return JSON.parse(line);
  } catch (cause) {
    throw corruptLog("header line is not valid JSON", path, cause);
  }
}

/** Fails unless a log lies where its own header says, and is the one that was asked for. */
export function assertStoredIdentity(
  tree: LogTree,
  path: string,
  header: SessionHeader,
  expectedId: SessionId = header.id,
): void {
  const corrupt = (fault: string): Error =>
    new SessionPersistenceCorruptionError(`corrupt session log "${path}": ${fault}`);
  if (header.id !== expectedId) {
    throw corrupt(`requested id "${expectedId}" does not match header id "${header.id}"`);
  }
  if (header.id === "") throw corrupt("header id cannot name a storage path");
  const expectedPath = generationLogPath(tree, header, header.version);
  if (path === expectedPath || sameFile(path, expectedPath)) return;
  throw corrupt(`header id "${header.id}" and cwd identify "${expectedPath}"`);
}

/** Where the case of letters doesn't matter, one file has many names. Only the system's own lookup knows the true one. */
function sameFile(path: string, otherPath: string): boolean {
  try {
    return realpathSync.native(path) === realpathSync.native(otherPath);
  } catch (error) {
    // A damaged header may name a place where no file can be.
    if (isErrno(error, "ENOENT", "ENOTDIR", "ENAMETOOLONG")) return false;
    throw error;
  }
}
