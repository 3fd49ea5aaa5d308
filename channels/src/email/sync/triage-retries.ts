import { cutText } from "@plenvaro/contracts/cut-text";
import { HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import type { MessageRecord, TriageFailure } from "../../messages/message.ts";
import { failureText } from "../failure-text.ts";
import type { IntakeMode, MailboxSyncOptions } from "./sync-options.ts";

/** The wait after the first failed attempt, the second, and so on. */
export const TRIAGE_RETRY_BACKOFF_MS: readonly number[] = [MINUTE_MS, 5 * MINUTE_MS, 30 * MINUTE_MS, 2 * HOUR_MS];
export const TRIAGE_RETRY_MAX_ATTEMPTS = TRIAGE_RETRY_BACKOFF_MS.length + 1;
const ERROR_CHARS = 200;

export type RetryQueue = Map<string, { account: string; next_ms: number }>;

/** The mail whose triage failed. Each failure is kept on its record, from which the queue is rebuilt after a start. */
export class TriageRetries {
  private readonly options: Pick<MailboxSyncOptions, "store" | "clock" | "on_error">;
  private queue: RetryQueue | undefined;

  constructor(options: TriageRetries["options"]) {
    this.options = options;
  }

  noteTriageFailure(address: string, record: MessageRecord, error: unknown, mode: IntakeMode): void {
    const { clock, on_error } = this.options;
    on_error?.(error);
    const last_at = clock.now();
    const attempts = (record.triage_failure?.attempts ?? 0) + 1;
    const wait_ms = TRIAGE_RETRY_BACKOFF_MS[attempts - 1];
    this.scheduleTriageRetry(
      { ...record, account: address },
      {
        attempts,
        last_error: cutText(failureText(error), ERROR_CHARS),
        last_at,
        ...(wait_ms === undefined
          ? { gave_up: true }
          : { next_at: new Date(Date.parse(last_at) + wait_ms).toISOString() }),
        ...((mode.historical || record.triage_failure?.historical) && { historical: true }),
      },
    );
  }

  /** Throws when the failure can't be stored. The folder's cursor then stays before the mail, or it would never be sorted. */
  scheduleTriageRetry({ id, account }: MessageRecord, failure: TriageFailure): void {
    this.options.store.update(id, { triage_failure: failure });
    if (failure.gave_up || failure.next_at === undefined) this.retryQueue().delete(id);
    else this.retryQueue().set(id, { account, next_ms: Date.parse(failure.next_at) });
  }

  retryQueue(): RetryQueue {
    return (this.queue ??= new Map(
      this.options.store.awaitingTriageRetry().map(({ id, account, triage_failure: failure }) => {
        return [id, { account, next_ms: Date.parse(failure?.next_at ?? failure?.last_at ?? "") || 0 }];
      }),
    ));
  }

  /** Takes the mailbox's due mail out of the queue, one by one. A new failure puts a mail back. */
  *takeDue(address: string): Generator<MessageRecord> {
    const now_ms = Date.parse(this.options.clock.now());
    const due = [...this.retryQueue()].filter(([, { account, next_ms }]) => account === address && next_ms <= now_ms);
    for (const [id] of due) {
      const record = this.options.store.get(id);
      this.retryQueue().delete(id);
      if (record && !record.triage) yield record;
    }
  }
}
