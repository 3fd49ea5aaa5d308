import {
  currentSessionMessageProjections,
  foldSessionTitle,
  Session,
  type SessionEvent,
  type SessionHeader,
  type SessionId,
  type SessionLogOffset,
  type SessionTitle,
} from "@quorvane-ai/kiv-session";
import { type Context, Service } from "@quorvane-ai/trellon";
import { assertConfig, Config, type SessionQueryConfig } from "./config.ts";
import { currentSurfaceEvents, eventAt, type EventTrace, traceEvent } from "./event-trace.ts";
import { lineageOf, type SessionLineage } from "./lineage.ts";
import { type ObserveOptions, SessionObservationReader } from "./observation-reader.ts";
import { invalidFilter, sessionNotFound } from "./query-error.ts";
import { SessionCorpus, type SettledRead } from "./session-corpus.ts";
import { materializeSessionResultFilters, sessionPredicate, type SessionResultFilter } from "./session-filters.ts";
import type { SessionObservation } from "./session-observation.ts";
import type { SessionRecord } from "./session-record.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    sessionQuery: SessionQueryEngine;
  }
}

/** Whose events the answer holds. */
interface ReadSource {
  readonly session: SessionHeader;
  readonly inheritedEventCount: SessionLogOffset;
}

export interface SessionReading extends ReadSource {
  readonly events: readonly SessionEvent[];
}

export interface SurfaceReading extends SessionReading {
  /** The last event that was there; null for an empty log. */
  readonly capturedThroughSeq: number | null;
}

export interface EventRequest {
  readonly sessionId: SessionId;
  readonly seq: number;
}

export interface EventWindowRequest extends EventRequest {
  /** How many events before and after it to read as well. */
  readonly before?: number;
  readonly after?: number;
}

export interface EventWindow extends SessionReading {
  readonly target: SessionEvent;
  readonly startSeq: number;
  readonly endSeq: number;
}

export interface TitleReading {
  readonly session: SessionHeader;
  readonly title?: SessionTitle;
}

/** Looks at all sessions, live or stored, and changes none of them. */
export class SessionQueryEngine extends Service {
  static readonly inject = ["sessions"];
  static readonly Config = Config;

  private readonly corpus: SessionCorpus;
  private readonly observations: SessionObservationReader;
  private readonly readWindowMax: number;

  constructor(ctx: Context, config: SessionQueryConfig) {
    assertConfig(config);
    super(ctx, "sessionQuery");
    this.readWindowMax = config.readWindowMax;
    this.corpus = new SessionCorpus(ctx, config.persistedReadConcurrency);
    this.observations = new SessionObservationReader(ctx, this.corpus, config.preparedSessionCacheSize);
  }

  /** The newest first. */
  listSessions(signal?: AbortSignal): Promise<SessionRecord[]> {
    return this.corpus.list(signal);
  }

  async filterSessions(filters: readonly SessionResultFilter[], signal?: AbortSignal): Promise<SessionRecord[]> {
    const holds = materializeSessionResultFilters(filters).map(sessionPredicate);
    const records = await this.corpus.list(signal);
    return records.filter((record) => holds.every((hold) => hold(record)));
  }

  /** The session as it is now. The caller disposes of the observation. */
  async observeSession(sessionId: SessionId, options: ObserveOptions = {}): Promise<SessionObservation> {
    const [observation] = await this.observations.observe(sessionId, options);
    return observation;
  }

  /** Lets a function look at a session. It must not change it, or keep it. */
  async inspectSession<Value>(
    sessionId: SessionId,
    read: (session: Session) => Value,
    signal?: AbortSignal,
  ): Promise<Value> {
    const options = { projectionMode: "none", ...(signal && { signal }) } as const;
    const [observation, session] = await this.observations.observe(sessionId, options);
    using _ = observation;
    signal?.throwIfAborted();
    return read(session);
  }

  /** The whole log, after a check that a session can be made from it. */
  async readSession(sessionId: SessionId): Promise<SessionReading> {
    const { header, inheritedEventCount, events } = await this.corpus.load(sessionId);
    Session.create(sessionId, events, header, inheritedEventCount, currentSessionMessageProjections);
    return { session: { ...header }, inheritedEventCount, events };
  }

  /** What the model sees. */
  async readSurface(sessionId: SessionId): Promise<SurfaceReading> {
    const { header, inheritedEventCount, events } = await this.corpus.load(sessionId);
    return {
      session: { ...header },
      inheritedEventCount,
      capturedThroughSeq: events.at(-1)?.seq ?? null,
      events: currentSurfaceEvents(sessionId, events),
    };
  }

  /** One event, with as many of those around it as are wanted and allowed. */
  async readEvent(request: EventWindowRequest, signal?: AbortSignal): Promise<EventWindow> {
    const { sessionId, seq } = request;
    const before = this.windowSide("before", request.before);
    const after = this.windowSide("after", request.after);
    const { header, inheritedEventCount, events } = await this.corpus.load(sessionId, signal);
    signal?.throwIfAborted();
    const target = eventAt(sessionId, events, seq);
    const startSeq = Math.max(seq - before, 0);
    const endSeq = Math.min(seq + after, events.length - 1);
    const window = events.slice(startSeq, endSeq + 1);
    return { session: { ...header }, inheritedEventCount, target, events: window, startSeq, endSeq };
  }

  /** What an event was made from, what was made from it, and what took its place. */
  async traceEvent(
    { sessionId, seq }: EventRequest,
    signal?: AbortSignal,
  ): Promise<EventTrace & { readonly session: SessionHeader }> {
    const { header, events } = await this.corpus.load(sessionId, signal);
    signal?.throwIfAborted();
    return { session: { ...header }, ...traceEvent(sessionId, events, seq) };
  }

  /** Where a session comes from, and what has come from it. */
  async traceSession(sessionId: SessionId, signal?: AbortSignal): Promise<SessionLineage> {
    const records = await this.corpus.list(signal);
    const target = records.find(({ header }) => header.id === sessionId);
    if (target === undefined) throw sessionNotFound(sessionId);
    return lineageOf(target, records);
  }

  readTitleSnapshots(sessionIds: readonly SessionId[], signal?: AbortSignal): Promise<SettledRead<TitleReading>[]> {
    const read = ({ header, events }: { header: SessionHeader; events: readonly SessionEvent[] }): TitleReading => {
      const title = foldSessionTitle(events);
      return { session: { ...header }, ...(title && { title }) };
    };
    return this.corpus.readEach(sessionIds, read, signal);
  }

  private windowSide(name: string, count = 0): number {
    if (!Number.isInteger(count) || count < 0) throw invalidFilter(`${name} must be a non-negative integer`);
    return Math.min(count, this.readWindowMax);
  }
}
