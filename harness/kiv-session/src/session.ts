import type { SessionId, SessionLogOffset, SessionSeq } from "@quorvane-ai/kiv-brand";
import type { ModelMessage } from "@quorvane-ai/kiv-llm";
import { adoptSeedEvent, sealEvent } from "./adopt-event.ts";
import { deriveEventMessage } from "./derive-message.ts";
import {
  type AppendOptions,
  type EventContent,
  eventContent,
  pluginRecordContent,
  type SessionEventDraft,
} from "./draft-event.ts";
import type { SessionEvent, SessionEventOf, SessionEventType } from "./event.ts";
import { type SessionHeader, validateRestoredSessionHeader } from "./header.ts";
import { inheritedCutOf } from "./inherited-cut.ts";
import type { MessageProjection } from "./message-projection.ts";
import { ProjectionTable } from "./projection-table.ts";
import type { Publication } from "./publication.ts";
import type { RequestHeader } from "./request-header.ts";
import type { RequestContext, SessionEvents } from "./session-events.ts";
import { assertSeq, type Surface, SurfaceManager, type SurfacePlan } from "./surface.ts";

interface SessionParts {
  readonly header: SessionHeader;
  /** The log that the session begins with. */
  readonly events: readonly unknown[];
  readonly inheritedEventCount: number | undefined;
  readonly projections: ProjectionTable;
  /** Absent for a session that belongs to no store. */
  readonly publication: Publication | undefined;
}

/** The log of one conversation, in memory. It only grows. */
export class Session {
  readonly id: SessionId;
  readonly header: SessionHeader;
  /** How many events at the start of the log are another session's. */
  readonly inheritedEventCount: SessionLogOffset;
  /** What the model sees. */
  readonly surface: Surface;
  private readonly surfaceManager: SurfaceManager;
  private readonly log: SessionEvent[] = [];
  private readonly projections: ProjectionTable;
  private readonly publication: Publication | undefined;
  private wholeLog: readonly SessionEvent[] | undefined;
  private latestHeader: RequestHeader | undefined;
  private latestContext: RequestContext | undefined;

  constructor({ header, events, inheritedEventCount, projections, publication }: SessionParts) {
    this.id = header.id;
    this.header = header;
    this.projections = projections;
    this.publication = publication;
    this.surfaceManager = new SurfaceManager(
      (seq) => this.log[seq],
      (type) => projections.find(type),
    );
    this.surface = this.surfaceManager;
    for (const [index, candidate] of events.entries()) {
      const event = adoptSeedEvent(candidate, index);
      assertSeq(event, index);
      this.push(event, this.surfaceManager.planChecked(event));
    }
    this.inheritedEventCount = inheritedCutOf(header, this.log, inheritedEventCount);
  }

  /** A session that belongs to no store: for checking a whole log without making it live. */
  static create(
    id: SessionId,
    events: readonly unknown[],
    header: SessionHeader,
    inheritedEventCount?: number,
    messageProjections: readonly MessageProjection[] = [],
  ): Session {
    return new Session({
      header: validateRestoredSessionHeader(id, header),
      events,
      inheritedEventCount,
      projections: new ProjectionTable(messageProjections),
      publication: undefined,
    });
  }

  /** The number of events, which is the seq that the next one takes. */
  get seq(): SessionSeq {
    return this.log.length as SessionSeq;
  }

  /**
   * Commits one event, or a batch of which either all or none get into the log. The data is copied. When it returns, the
   * listeners of "session/event" have been called.
   */
  append<Type extends SessionEventType>(
    type: Type,
    data: SessionEvents[Type],
    options?: AppendOptions,
  ): SessionEventOf<Type>;
  append(batch: readonly SessionEventDraft[]): SessionEvent[];
  append(
    typeOrBatch: string | readonly SessionEventDraft[],
    data?: unknown,
    options: AppendOptions = {},
  ): SessionEvent | SessionEvent[] | undefined {
    if (typeof typeOrBatch !== "string") {
      return this.commit(() => typeOrBatch.map((draft) => eventContent(draft.type, draft.data, draft)));
    }
    return this.commit(() => [eventContent(typeOrBatch, data, options)])[0];
  }

  /**
   * Runs an action that appends: at once, or, from a listener of "session/event", right after the listeners and before
   * the `append` that called them returns.
   */
  whenAppendable(action: () => void): void {
    if (this.publication === undefined) action();
    else this.publication.whenAppendable(action);
  }

  /** Plugins call `appendPluginRecord`. */
  appendPluginRecord(type: string, data: unknown): SessionSeq {
    const [event] = this.commit(() => [pluginRecordContent(type, data)]);
    return event?.seq ?? this.seq;
  }

  eventAt(seq: number): SessionEvent | undefined {
    return this.log[seq];
  }

  /** The events from `start` up to, not including, `end`. The list is the caller's, or frozen; the events are frozen. */
  snapshotEvents(start = 0, end = this.log.length): readonly SessionEvent[] {
    if (start > 0 || end < this.log.length) return this.log.slice(start, end);
    return (this.wholeLog ??= Object.freeze([...this.log]));
  }

  /** What an event says to the model by now. */
  deriveEventMessage(event: SessionEvent): ModelMessage | null {
    this.projections.assertUsable(this.surface.projections);
    return deriveEventMessage(event, this.surface.projectedMessages);
  }

  /** All that the model sees. */
  messages(): ModelMessage[] {
    const messages: ModelMessage[] = [];
    for (const seq of this.surface.nodes) {
      const event = this.log[seq];
      const message = event && this.deriveEventMessage(event);
      if (message) messages.push(message);
    }
    return messages;
  }

  /** The header of the latest requests. */
  requestHeader(): RequestHeader | undefined {
    return this.latestHeader;
  }

  requestContext(): RequestContext | undefined {
    return this.latestContext;
  }

  /** Whether the event at `seq` is the session's own, and not one that it inherited. */
  isOwnSeq(seq: number): boolean {
    return seq >= this.inheritedEventCount;
  }

  private commit(read: () => EventContent[]): SessionEvent[] {
    this.publication?.assertAppendable();
    const contents = read();
    // Reading runs the accessors of the caller's data. Those may have appended, or taken the session out of its store.
    this.publication?.assertAppendable();
    const time = Date.now();
    const events = contents.map((content, place) => this.eventFrom(content, this.log.length + place, time));
    const plans = this.plan(events);
    for (const event of events) sealEvent(event);
    const apply = (): void => {
      for (const [place, event] of events.entries()) this.push(event, plans[place]);
    };
    if (this.publication === undefined) apply();
    else this.publication.commit(this, events, apply);
    return events;
  }

  private eventFrom({ type, data, surface, ignorable }: EventContent, seq: number, time: number): SessionEvent {
    if (type === "session/end-seed" && this.header.isSeeded) {
      throw new Error('session event "session/end-seed" would move the end of what the session inherited');
    }
    return { type, seq, time, data, ...surface, ...(ignorable && { ignorable }) } as SessionEvent;
  }

  /** What the events will do to the surface, each one after those before it. Changes nothing. */
  private plan(events: readonly SessionEvent[]): (SurfacePlan | undefined)[] {
    if (events.length === 1) return events.map((event) => this.surfaceManager.validateNext(event));
    const ahead = this.surfaceManager.branch((seq) => this.log[seq] ?? events[seq - this.log.length]);
    return events.map((event) => {
      const plan = ahead.validateNext(event);
      ahead.apply(plan);
      return plan;
    });
  }

  private push(event: SessionEvent, plan: SurfacePlan | undefined): void {
    this.log.push(event);
    this.wholeLog = undefined;
    this.surfaceManager.apply(plan);
    if (event.type === "request/header") this.latestHeader = event.data.header;
    if (event.type === "request/context") this.latestContext = event.data;
  }
}
