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
  readonly storedCount: number;
  /** Makes the log, with its first events. */
  readonly createLog: (events: readonly SessionEvent[]) => Promise<OwnedLog>;
  /** Called once the handle has let go of the session. */
  readonly closed: () => void;
  readonly logger: Logger;
}

/**
 * Stores one session. What its live session appends is taken from there: what hasn't been stored is what its log has
 * beyond the file, so nothing gets lost or stored twice, whatever fails in between.
 */
export class WriteHandle extends ReadHandle implements SessionWriteHandle {
  private readonly parts: WriteHandleParts;
  private owned: OwnedLog | undefined;
  private storedCount: number;
  private live: Session | undefined;
  private timer: NodeJS.Timeout | undefined;
  /** After a failure, only a flush tries again. */
  private isPaused = false;
  private isReleased = false;
  private lastStep: Promise<unknown> = Promise.resolve();

  constructor(parts: WriteHandleParts) {
    super(parts);
    this.parts = parts;
    this.owned = parts.owned;
    this.storedCount = parts.storedCount;
  }

  get hasLog(): boolean {
    return this.owned !== undefined;
  }

  override read(offset: number, length?: number, options?: PersistenceOptions): Promise<StoredSessionEvents> {
    return this.inTurn(() => super.read(offset, length, options));
  }

  override async append(events: readonly SessionEvent[]): Promise<void> {
    this.assertOpen("append");
    const batch = [...events];
    if (batch.length > 0) await this.inTurn(() => this.store(batch));
  }

  /** Stores what the live session has, and makes the log if that is nothing. */
  override async flush({ signal }: PersistenceOptions = {}): Promise<void> {
    // A handle that is closing stores everything as well.
    if (this.closing !== undefined && !this.isReleased) return this.closing;
    this.assertOpen("flush");
    await this.inTurn(async () => {
      signal?.throwIfAborted();
      await this.storeLive();
      if (this.owned === undefined) await this.store([]);
    });
  }

  /** The live session has events that may not be stored yet. */
  follow(session: Session): void {
    this.live = session;
    if (this.timer !== undefined || this.isPaused || this.isReleased) return;
    this.timer = setTimeout(() => {
      this.inTurn(() => this.storeLive()).catch((error: unknown) => {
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
    await this.inTurn(() => this.storeLive()).catch((error: unknown) => failures.push(error));
    // From here on, all at once: nobody may meet a handle that is half closed.
    this.isReleased = true;
    clearTimeout(this.timer);
    try {
      this.owned?.lock.release();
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

  private async storeLive(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.isPaused = true;
    // More events may come while some are written.
    while (this.live !== undefined && this.live.seq > this.storedCount) {
      await this.store(this.live.snapshotEvents(this.storedCount));
    }
    this.isPaused = false;
  }

  private async store(events: readonly SessionEvent[]): Promise<void> {
    this.assertContinuing(events);
    if (this.owned === undefined) this.owned = await this.parts.createLog(events);
    else await this.owned.file.append(events);
    this.storedCount += events.length;
    this.observedLength = this.storedCount;
  }

  private assertContinuing(events: readonly SessionEvent[]): void {
    const stray = events.find(({ seq }, place) => seq !== this.storedCount + place);
    if (stray === undefined) return;
    throw new Error(`session "${this.id}": event ${stray.seq} doesn't continue the ${this.storedCount} stored events`);
  }
}
