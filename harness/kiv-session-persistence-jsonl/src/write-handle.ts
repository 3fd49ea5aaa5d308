import { errorChain } from "@quorvane-ai/kiv-llm";
import type {
  PersistenceOptions,
  Session,
  SessionEvent,
  SessionWriteHandle,
  StoredSessionEvents,
} from "@quorvane-ai/kiv-session";
import type { Logger } from "@quorvane-ai/trellon";
import type { OwnedLog } from "./owned-log.ts";
import { type HandleParts, ReadHandle } from "./read-handle.ts";

/** How long an event of a live session waits for others to be stored with. */
const MAX_DELAY_MS = 50;

export interface WriteHandleParts extends HandleParts {
  /** Absent for a new session. */
  readonly owned?: OwnedLog | undefined;
  readonly cursor: number;
  /** Makes the log, with its first events. */
  readonly materialize: (events: readonly SessionEvent[]) => Promise<OwnedLog>;
  /** Called once the handle has let go of the session. */
  readonly closed: () => void;
  readonly logger: Logger;
}

/**
 * Stores one session. What its live session appends is taken from there: what hasn't been stored is what its log has
 * beyond the file, so nothing gets lost or stored twice, whatever fails in between.
 */
export class WriteHandle extends ReadHandle implements SessionWriteHandle {
  override readonly access = "write";
  private readonly parts: WriteHandleParts;
  private owned: OwnedLog | undefined;
  private cursor: number;
  private live: Session | undefined;
  /** An event of the live session whose seq the log had given to another one. */
  private overlap: SessionEvent | undefined;
  private timer: NodeJS.Timeout | undefined;
  /** After a failure, only a flush tries again. */
  private isPaused = false;
  private isReleased = false;
  private lastStep: Promise<unknown> = Promise.resolve();

  constructor(parts: WriteHandleParts) {
    super(parts);
    this.parts = parts;
    this.owned = parts.owned;
    this.cursor = parts.cursor;
  }

  get materialized(): boolean {
    return this.owned !== undefined;
  }

  protected override readCurrent(offset: number, length?: number, signal?: AbortSignal): Promise<StoredSessionEvents> {
    return this.inTurn(() => super.readCurrent(offset, length, signal));
  }

  override async append(events: readonly SessionEvent[]): Promise<void> {
    this.assertOpen("append");
    const batch = [...events];
    if (batch.length > 0) await this.inTurn(() => this.persistContiguous(batch));
  }

  /** Stores what the live session has, and makes the log if that is nothing. */
  override async flush({ signal }: PersistenceOptions = {}): Promise<void> {
    // A handle that is closing stores everything as well.
    if (this.closing !== undefined && !this.isReleased) return this.closing;
    this.assertOpen("flush");
    await this.inTurn(async () => {
      signal?.throwIfAborted();
      await this.drainBuffered();
      if (this.owned === undefined) await this.persistContiguous([]);
    });
  }

  /** The live session has events that may not be stored yet; `appended` is the one that has just come. */
  follow(session: Session, appended?: SessionEvent): void {
    this.live = session;
    if (appended !== undefined && appended.seq < this.cursor) this.overlap ??= appended;
    // Closing stores the rest. A step behind it would write without the lock.
    if (this.timer !== undefined || this.isPaused || this.closing !== undefined) return;
    this.timer = setTimeout(() => {
      this.inTurn(() => this.drainBuffered()).catch((error: unknown) => {
        const text = `session "${this.id}": storing events failed, the next flush tries again: ${errorChain(error)}`;
        this.parts.logger.warn("%s", text);
      });
    }, MAX_DELAY_MS);
  }

  override close(): Promise<void> {
    return (this.closing ??= this.end());
  }

  private async end(): Promise<void> {
    const failures: unknown[] = [];
    clearTimeout(this.timer);
    do {
      await this.inTurn(() => this.drainBuffered()).catch((error: unknown) => failures.push(error));
    } while (failures.length === 0 && this.buffered().length > 0);
    // From here on, all at once: nobody may meet a handle that is half closed.
    this.isReleased = true;
    try {
      this.owned?.lease.release();
    } catch (error) {
      failures.push(error);
    }
    this.parts.closed();
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1) {
      throw new AggregateError(failures, `session "${this.id}": close failed to drain and to release its write lock`);
    }
  }

  /** Runs one step after another: what is stored must follow what was stored before. */
  private inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    const run = this.lastStep.then(step);
    this.lastStep = run.catch(() => undefined);
    return run;
  }

  private async drainBuffered(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.isPaused = true;
    // More events may come while some are written.
    for (let batch = this.buffered(); batch.length > 0; batch = this.buffered()) await this.persistContiguous(batch);
    this.isPaused = false;
  }

  /** What waits to be stored. A session that doesn't continue this log gets no further than its first event. */
  private buffered(): readonly SessionEvent[] {
    if (this.overlap !== undefined) return [this.overlap];
    return this.live?.snapshotEvents(this.cursor) ?? [];
  }

  private async persistContiguous(events: readonly SessionEvent[]): Promise<void> {
    this.assertContinuing(events);
    if (this.owned === undefined) this.owned = await this.parts.materialize(events);
    else await this.owned.file.appendLines(events);
    this.cursor += events.length;
    this.observedLength = this.cursor;
  }

  private assertContinuing(events: readonly SessionEvent[]): void {
    const stray = events.find(({ seq }, place) => seq !== this.cursor + place);
    if (stray === undefined) return;
    throw new Error(`session "${this.id}": event ${stray.seq} doesn't continue the ${this.cursor} stored events`);
  }
}
