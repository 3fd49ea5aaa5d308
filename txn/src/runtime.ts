import type {
  EventActor,
  ApprovalItem,
  Correlation,
  EventEnvelope,
  ExecutionSnapshot,
  JsonValue,
  RecordRef,
  SnapshotComponents,
} from "@plenvaro/contracts";
import { systemClock } from "@plenvaro/core";
import { EventPublisher } from "./event-publisher.ts";
import { createSnapshot } from "./execution/execution-snapshot.ts";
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

/** Says what a write means. The event is kept with the write, and leaves after it. */
export type Announce = (type: string, announcement: Announcement) => EventEnvelope;

/** What the bus, the ledger and the executor share. */
export class TxnRuntime {
  readonly opts: TxnOptions;
  readonly store: SqliteTxnStore;
  readonly policy: TxnPolicy;
  readonly newId: (prefix: string) => string;
  /** Applies an approved card. It is the executor's, which itself stands on this runtime, so it comes later. */
  applier: ((item: ApprovalItem) => Promise<unknown>) | undefined;
  private readonly publisher: EventPublisher;

  constructor(opts: TxnOptions) {
    this.opts = opts;
    this.store = opts.store ?? new MemoryTxnStore();
    this.publisher = new EventPublisher(this.store.outbox, opts.eventSink);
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
        const spokenOf = item_id ?? subject?.id ?? event.id;
        this.store.outbox.put({ about: spokenOf, event });
        about.add(spokenOf);
        return event;
      }),
    );
    return { result, about: [...about] };
  }

  private envelope(type: string, announcement: Announcement): EventEnvelope {
    const { workspace_id, actor, subject, correlation, payload } = announcement;
    // No journal takes such an event. What can't be published isn't done either: this ends the whole write.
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
