import {
  defaultLogRedactor,
  type EventActor,
  type ApprovalItem,
  type Correlation,
  type EventEnvelope,
  type ExecutionSnapshot,
  type JsonValue,
  type RecordRef,
  type SnapshotComponents,
} from "@plenvaro/contracts";
import { systemClock } from "@plenvaro/core";
import { EventPublisher } from "./event-publisher.ts";
import { createSnapshot } from "./execution/execution-snapshot.ts";
import { UnstoredResults } from "./execution/unstored-results.ts";
import { hasText } from "./cards/payload.ts";
import { DEFAULT_POLICY, type TxnPolicy } from "./policy.ts";
import type { TxnOptions } from "./ports.ts";
import { TxnError } from "./txn-error.ts";
import { createIdFactory } from "./txn-id.ts";
import { MemoryTxnStore, type SqliteTxnStore } from "./store/txn-store.ts";

export interface Announcement {
  workspace_id: string;
  actor: EventActor;
  subject?: RecordRef;
  correlation?: Partial<Correlation>;
  payload: JsonValue;
  /** The card that the event is about. */
  item_id?: string;
}

/** Adds an event to the outbox, in the transaction of the write. It is published after the commit. */
export type Announce = (type: string, announcement: Announcement) => EventEnvelope;

/** What the bus, the ledger and the executor share. */
export class TxnRuntime {
  readonly opts: TxnOptions;
  readonly store: SqliteTxnStore;
  readonly policy: TxnPolicy;
  readonly newId: (prefix: string) => string;
  readonly unstoredResults: UnstoredResults;
  /** Applies an approved card. Set after construction, since the executor itself needs this runtime. */
  applier: ((item: ApprovalItem) => Promise<unknown>) | undefined;
  private readonly publisher: EventPublisher;

  constructor(opts: TxnOptions) {
    this.opts = opts;
    this.store = opts.store ?? new MemoryTxnStore();
    this.publisher = new EventPublisher(this.store.outbox, opts.eventSink);
    this.unstoredResults = new UnstoredResults(this.store);
    this.policy = { ...DEFAULT_POLICY, ...opts.policy };
    this.newId = createIdFactory(
      () => this.now(),
      () => this.random(),
    );
  }

  now(): string {
    return (this.opts.clock ?? systemClock).now();
  }

  random(): number {
    return (this.opts.random ?? Math.random)();
  }

  sample(): number {
    return this.opts.sampler ? this.opts.sampler() : this.random();
  }

  /** Makes a failure known that reaches no caller. */
  report(error: unknown): void {
    if (this.opts.report) this.opts.report(error);
    else process.emitWarning(defaultLogRedactor(String(error)));
  }

  tx<T>(fn: () => T): T {
    return this.store.transaction(fn);
  }

  /**
   * Takes one step: everything that it writes, and the events that report it, in one transaction. Events that the sink
   * refuses don't undo the step. They wait in the outbox.
   */
  async commit<T>(write: (announce: Announce) => T): Promise<T> {
    const { result, about } = this.record(write);
    await this.publisher.publish(about).catch(() => undefined);
    return result;
  }

  /** Publishes an event that changes no record. Fails when the sink does. */
  async emit(type: string, announcement: Announcement): Promise<EventEnvelope> {
    const { result, about } = this.record((announce) => announce(type, announcement));
    await this.publisher.publish(about);
    return result;
  }

  /** Publishes what a crash, or a sink that failed, has left in the outbox. Fails when the sink still does. */
  publishPending(): Promise<void> {
    return this.publisher.publish();
  }

  /** One function for what is approved and for what is about to be applied, so that the two can be compared. */
  snapshot(components: SnapshotComponents): ExecutionSnapshot {
    return createSnapshot(components);
  }

  private record<T>(write: (announce: Announce) => T): { result: T; about: string[] } {
    const about = new Set<string>();
    const result = this.tx(() =>
      write((type, announcement) => {
        const event = this.envelope(type, announcement);
        const { item_id, subject } = announcement;
        if (item_id !== undefined) this.store.pushEventId(item_id, event.id);
        const topic = item_id ?? subject?.id ?? event.id;
        this.store.outbox.put({ about: topic, event });
        about.add(topic);
        return event;
      }),
    );
    return { result, about: [...about] };
  }

  private envelope(type: string, announcement: Announcement): EventEnvelope {
    const { workspace_id, actor, subject, correlation, payload } = announcement;
    // The event log would refuse such an event for ever, so the whole write is rolled back.
    if (!hasText(workspace_id) || !hasText(actor.id)) {
      throw new TxnError("invalid_input", `${type}：缺工作区或者操作人`);
    }
    return {
      id: this.newId("evt"),
      schema_version: 1,
      workspace_id,
      type,
      at: this.now(),
      actor,
      ...(subject && { subject }),
      correlation: { trace_id: this.newId("tr"), ...correlation },
      payload,
    };
  }
}
