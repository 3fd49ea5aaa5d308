/*
 * Carries out moves of the storage in the background and remembers how each one went. Starting a
 * move answers at once with a snapshot, while the stored job is updated in place as the work goes
 * on, so a caller learns of progress by asking for the same id again. The promise of the current
 * move doubles as the lock against a second one. All of this lives in memory and is gone after a
 * restart.
 */
import { randomUUID } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import type { MigrationJob, StorageForm } from "@plenvaro/api/routes/upkeep/storage";
import { BlobError } from "@plenvaro/blob";
import type { Actor } from "@plenvaro/contracts";
import { SqlDriverError } from "@plenvaro/core";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Server } from "../assembly/server.ts";
import { moveBackends } from "./backends/move.ts";
import { humanBucketError, humanPgError } from "./connection-tests.ts";
import type { Storage } from "./feature.ts";

/** The moves since the start, one at a time. A stop of the server ends the running one before it switches. */
export class MigrationJobs {
  private readonly server: Server;
  private readonly storage: Storage;
  /**
   * Nothing removes an entry, so finished and failed jobs can be asked for until the process ends.
   */
  private readonly jobs = new Map<string, MigrationJob>();
  private readonly stop = new AbortController();
  private running: Promise<void> | undefined;

  constructor(server: Server, storage: Storage) {
    this.server = server;
    this.storage = storage;
    // Aborts first and then hands over the promise of the running move, so that the stop can wait
    // for it to wind down. Without a move that is undefined.
    server.onStop(() => {
      this.stop.abort();
      return this.running;
    });
  }

  start({ workspace_id, person_id: by }: Actor, target: StorageForm): MigrationJob {
    // No await lies between this check and the assignment of `running` below, so two calls can't
    // both get past it.
    if (this.running) throw new ApiError("conflict", "已经有一次迁移在进行，等它结束");
    const started_at = this.server.clock.now();
    const job: MigrationJob = { id: randomUUID(), workspace_id, by, state: "running", step: "export", started_at };
    this.jobs.set(job.id, job);
    // `carryOut` returns at its first await, the opening of the storage, so this assignment comes
    // before the line at its end that clears the field.
    this.running = this.carryOut(job, target);
    // A copy, because `carryOut` goes on changing the stored job.
    return { ...job };
  }

  require(id: string): MigrationJob {
    const job = this.jobs.get(id);
    if (!job) throw new ApiError("not_found", "没有这次迁移：服务重启之后，只能从当前的后端看出结果");
    return { ...job };
  }

  private async carryOut(job: MigrationJob, target: StorageForm): Promise<void> {
    const { server } = this;
    try {
      const backends = await this.storage.open();
      // Writes to the stored job, so the next `require` shows the step. After a failure the step
      // stays at the last one reported, which tells how far the move got.
      const onStep = (step: MigrationJob["step"]): void => void (job.step = step);
      job.copied = await moveBackends({ server, backends, target, signal: this.stop.signal, onStep });
      job.state = "done";
    } catch (error) {
      job.state = "failed";
      job.reason = reasonOf(error);
    }
    // Reached after success and failure alike. As the catch above rethrows nothing, `running`
    // doesn't reject for a failed move, and the lock is released for another try.
    job.finished_at = server.clock.now();
    this.running = undefined;
  }
}

function reasonOf(error: unknown): string {
  // The class of the error tells which side failed, and with it which list of causes applies.
  // Other errors give their message uncut.
  if (error instanceof SqlDriverError) return humanPgError(error);
  return error instanceof BlobError ? humanBucketError(error) : messageOf(error);
}
