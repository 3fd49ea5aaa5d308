/*
 * Gathers what an export needs from a running server, and runs the backups that callers ask for.
 * Each request waits for the one before it to settle, so two runs of one port never overlap.
 * Stopping the server aborts the shared signal, then waits for the end of that chain.
 */
import { ApiError, type BackupPort } from "@plenvaro/api";
import { RELEASE } from "../assembly/release.ts";
import type { Server } from "../assembly/server.ts";
import { BackupError } from "./backup-error.ts";
import { backupDirOf } from "./directory/layout.ts";
import type { ExportOptions } from "./package/export-workspace.ts";
import { fetchStores } from "./package/remote-stores.ts";
import { runBackup } from "./run-backup.ts";

/** What every export of a running server starts from. */
export function exportSourceOf(server: Server): Omit<ExportOptions, "workspace_id" | "out"> {
  const { directory: dataDir, features, env, clock } = server;
  const source = { dataDir, features, env, clock, release: RELEASE, recordsKey: server.atRest.key };
  // Binds the server, so that the export only has to pass the directory to fetch into.
  return { ...source, fetchStores: (directory) => fetchStores(server, directory) };
}

export function createBackupPort(server: Server): BackupPort {
  const stopping = new AbortController();
  // The tail of the queue. It never rejects, so a failed backup doesn't keep the next from
  // starting.
  let last: Promise<unknown> = Promise.resolve();
  server.onStop(() => {
    // Requests still queued do start, but with a signal that is already aborted.
    stopping.abort(new ApiError("provider_unavailable", "服务正在关闭，备份没有做完"));
    return last;
  });

  async function backUp(keep: number | undefined) {
    // Read when the run's turn comes, not when it was requested.
    const at = server.clock.now();
    try {
      const result = await runBackup({
        ...exportSourceOf(server),
        // It holds all brands, so all backups are one series, whichever brand the owner acts in.
        workspace_id: server.startup.workspace_id,
        outDir: backupDirOf(server.env, server.directory),
        keep,
        signal: stopping.signal,
      });
      return { ...result, at };
    } catch (error) {
      throw error instanceof BackupError
        ? new ApiError("provider_unavailable", error.message, { cause: error })
        : error;
    }
  }

  return {
    export({ keep }) {
      // Thrown by the call itself, not as a rejected promise, and before the queue changes.
      if (server.mode === "memory") {
        throw new ApiError("not_implemented", "这个服务进程没有装配备份（内存档没有数据目录）");
      }
      const backup = last.then(() => backUp(keep));
      // Its failure is its own caller's.
      last = backup.catch(() => undefined);
      return backup;
    },
  };
}
