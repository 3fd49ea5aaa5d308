import { readFile, stat } from "node:fs/promises";
import type { SessionId } from "@quorvane-ai/kiv-session";
import { assertStoredIdentity } from "./header-line.ts";
import type { LogTree } from "./log-path.ts";
import { fileRevision } from "./read-header.ts";
import { decodeLog, type StoredLog } from "./stored-log.ts";

const MAX_REMEMBERED_LOGS = 4;

/** Reads whole logs, and remembers the latest ones for as long as their files stay the same. */
export class LogReader {
  private readonly tree: LogTree;
  /** The one that was read last is at the end. */
  private readonly coldLogMemo = new Map<SessionId, { readonly revision: string; readonly log: StoredLog }>();

  constructor(tree: LogTree) {
    this.tree = tree;
  }

  async readStoredLog(id: SessionId, path: string, signal?: AbortSignal): Promise<StoredLog> {
    signal?.throwIfAborted();
    const known = this.coldLogMemo.get(id);
    if (known !== undefined && known.revision === (await revisionOf(path))) {
      this.remember(id, known);
      return known.log;
    }
    const { bytes, revision } = await readStable(path, signal);
    const log = decodeLog(bytes, id, path, this.tree.compression);
    assertStoredIdentity(this.tree, path, log.header, id);
    this.remember(id, { revision, log });
    return log;
  }

  private remember(id: SessionId, entry: { readonly revision: string; readonly log: StoredLog }): void {
    this.coldLogMemo.delete(id);
    this.coldLogMemo.set(id, entry);
    const [oldest] = this.coldLogMemo.keys();
    if (oldest !== undefined && this.coldLogMemo.size > MAX_REMEMBERED_LOGS) this.coldLogMemo.delete(oldest);
  }
}

/**
 * The content of a file at one moment, with its revision then. One that grows all the time is read twice at most: what
 * it held before the second time is whole by then.
 */
async function readStable(path: string, signal?: AbortSignal): Promise<{ bytes: Buffer; revision: string }> {
  const before = await revisionOf(path);
  const bytes = await readFile(path);
  signal?.throwIfAborted();
  const between = await stat(path, { bigint: true });
  const revision = fileRevision(between);
  if (revision === before) return { bytes, revision };
  const again = await readFile(path);
  signal?.throwIfAborted();
  return { bytes: again.subarray(0, Number(between.size)), revision };
}

async function revisionOf(path: string): Promise<string> {
  return fileRevision(await stat(path, { bigint: true }));
}
