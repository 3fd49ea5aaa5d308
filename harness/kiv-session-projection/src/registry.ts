import type { SessionLogOffset, SessionSeq } from "@quorvane-ai/kiv-brand";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { Session, SessionEvent, SessionHeader } from "@quorvane-ai/kiv-session";
import { type Context, DisposableList, Service } from "@quorvane-ai/trellon";
import { type Cell, cursorBefore, type LogOrigin, newCell } from "./cell.ts";
import { cellFromRow, checkpointOf, foldFromRow, type ProjectionCheckpoint } from "./checkpoint.ts";
import type { ProjectionDefinition } from "./definition.ts";
import { type ProjectionHandle, type ProjectionRegistration, projectionRegistration } from "./registration.ts";
import { type ProjectionSnapshot, type ProjectionViews, viewsOf } from "./snapshot.ts";
import { ProjectionUnit } from "./unit.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    sessionProjections: SessionProjectionRegistry;
  }
}

/** Called for each event that changed views, with these views as they are after it. */
export type ProjectionListener = (session: Session, changes: ProjectionViews, seq: SessionSeq) => unknown;

/** Which projections a read is about. */
export type ProjectionKeys = ReadonlySet<string> | readonly string[];

/** What plugins know of the sessions, folded from their events. Each fold is shared, and goes only as far as it is read. */
export class SessionProjectionRegistry extends Service {
  /** In the order of registration, which is also the order of all results. */
  private readonly units = new Map<string, ProjectionUnit>();
  private readonly listeners = new DisposableList<ProjectionListener>();
  private readonly warnedKeys = new Set<string>();

  constructor(ctx: Context) {
    super(ctx, "sessionProjections");
    ctx.on("session/created", (session) => {
      if (session.seq > 0) return;
      for (const unit of this.units.values()) unit.install(session, newCell(unit.definition, session));
    });
    ctx.on("session/event", (session, event) => this.drive(session, event.seq));
  }

  /** Adds a projection for as long as the calling plugin lives. Several plugins may share one definition. */
  register<State, View>(definition: ProjectionDefinition<State, View>): ProjectionRegistration<State> {
    const ready = Promise.withResolvers<ProjectionHandle<State>>();
    let release = (): Promise<void> => Promise.resolve();
    try {
      release = this.ctx.effect(
        () => {
          const unit = this.acquire(definition);
          ready.resolve({ stateOf: (session) => unit.cellFor(session).state as State });
          return () => this.release(unit);
        },
        `sessionProjections.register(${JSON.stringify(definition.key)})`,
      );
    } catch (error) {
      ready.reject(error);
    }
    return projectionRegistration(this.ctx, release, ready.promise);
  }

  /** What clients see of a session, after all its events. */
  snapshot(session: Session, keys?: ProjectionKeys): ProjectionSnapshot {
    return {
      asOfSeq: cursorBefore(session.seq),
      values: viewsOf(this.visible(keys).map((unit) => unit.cellFor(session))),
    };
  }

  /** The keys of the views that belong into a list of sessions. */
  summaryKeys(): Set<string> {
    return deriveSummaryKeys(this.visible());
  }

  /** Subscribes to changed views, for as long as the calling plugin lives. */
  onEventChanged(listener: ProjectionListener): () => Promise<void> {
    return this.ctx.effect(() => this.listeners.push(listener), "sessionProjections.onEventChanged()");
  }

  /** The states of a session after all its events, to be stored. */
  checkpoint(session: Session): ProjectionCheckpoint {
    return checkpointOf([...this.units.values()].map((unit) => unit.cellFor(session)));
  }

  /** The views of stored states, as old as these are. A projection without a usable row is left out. */
  viewCheckpoint(checkpoint: ProjectionCheckpoint, keys?: ProjectionKeys): ProjectionViews {
    return viewsOf(this.visible(keys).flatMap(({ definition }) => cellFromRow(definition, checkpoint) ?? []));
  }

  /**
   * Gives a session the states that follow from stored ones and the events since. `offset` is the seq of the first event.
   * Answers with the views at the end of these events.
   */
  hydrate(
    session: Session,
    checkpoint: ProjectionCheckpoint,
    events: readonly SessionEvent[],
    offset: number,
  ): ProjectionSnapshot {
    const { cells, snapshot } = this.fold(session, checkpoint, events, offset);
    for (const cell of cells) this.units.get(cell.definition.key)?.install(session, cell);
    return snapshot;
  }

  /** The same for a log without a live session. Answers also with the states, to be stored. */
  restore(
    checkpoint: ProjectionCheckpoint,
    events: readonly SessionEvent[],
    offset: number,
    header: SessionHeader,
    inheritedEventCount: SessionLogOffset,
  ): { readonly checkpoint: ProjectionCheckpoint; readonly snapshot: ProjectionSnapshot } {
    const { cells, snapshot } = this.fold({ header, inheritedEventCount }, checkpoint, events, offset);
    return { checkpoint: checkpointOf(cells), snapshot };
  }

  /**
   * The views that happen to be there, without folding anything: a hint, and nothing to decide by.
   *
   * @deprecated Use `snapshot`.
   */
  cachedSnapshot(session: Session, keys?: ProjectionKeys): ProjectionSnapshot | undefined {
    const cells = this.visible(keys).flatMap((unit) => unit.peek(session) ?? []);
    if (cells.length === 0) return undefined;
    return { asOfSeq: Math.min(...cells.map((cell) => cell.observedSeq)), values: viewsOf(cells) };
  }

  /** @deprecated Use the handle of an awaited registration. */
  stateOf(session: Session, key: string): unknown {
    if (!this.warnedKeys.has(key)) {
      this.warnedKeys.add(key);
      const call = `sessionProjections.stateOf(session, ${JSON.stringify(key)})`;
      const advice = "read handle.stateOf(session) from an awaited registration, or use the owning domain service";
      this.ctx.logger.warn("%s", `${call} is deprecated; ${advice}`);
    }
    if (!this.units.has(key)) return undefined;
    for (const unit of this.units.values()) unit.cellFor(session);
    return this.units.get(key)?.peek(session)?.state;
  }

  private fold(
    origin: LogOrigin,
    checkpoint: ProjectionCheckpoint,
    events: readonly SessionEvent[],
    offset: number,
  ): { readonly cells: readonly Cell[]; readonly snapshot: ProjectionSnapshot } {
    const units = [...this.units.values()];
    const cells = units.map(({ definition }) => foldFromRow(definition, origin, checkpoint, events, offset));
    return { cells, snapshot: { asOfSeq: cursorBefore(offset + events.length), values: viewsOf(cells) } };
  }

  private acquire(definition: ProjectionDefinition<unknown>): ProjectionUnit {
    const { key } = definition;
    const unit = this.units.get(key) ?? new ProjectionUnit(definition);
    if (unit.definition !== definition) {
      const message = `session projection ${JSON.stringify(key)} is already registered with another definition`;
      throw new HarnessError(message, "SESSION_PROJECTION_TAKEN");
    }
    unit.refs += 1;
    this.units.set(key, unit);
    return unit;
  }

  private release(unit: ProjectionUnit): void {
    unit.refs -= 1;
    if (unit.refs === 0) this.units.delete(unit.definition.key);
  }

  private visible(keys?: ProjectionKeys): ProjectionUnit[] {
    const selected = keys && selectedKeys(keys);
    return [...this.units.values()].filter(
      ({ definition: { key, wire } }) => wire !== undefined && selected?.has(key) !== false,
    );
  }

  /** Notifies the listeners of what an event changed. A projection or listener that fails doesn't stop the others. */
  private drive(session: Session, seq: SessionSeq): void {
    if (this.listeners.length === 0) return;
    const changes: [key: string, view: unknown][] = [];
    for (const unit of this.visible()) {
      try {
        const change = unit.changeAt(session, seq);
        if (change) changes.push([unit.definition.key, change.view]);
      } catch (error) {
        this.ctx.logger.error(error);
      }
    }
    if (changes.length === 0) return;
    const views = Object.fromEntries(changes);
    for (const listener of this.listeners) {
      const call = async (): Promise<unknown> => listener(session, views, seq);
      call().catch((error: unknown) => this.ctx.logger.error(error));
    }
  }
}

function deriveSummaryKeys(visible: readonly ProjectionUnit[]): Set<string> {
  const listed = visible.filter(({ definition }) => definition.wire?.summary !== false);
  return new Set(listed.map(({ definition }) => definition.key));
}

function selectedKeys(keys: ProjectionKeys): ReadonlySet<string> {
  return "has" in keys ? keys : new Set(keys);
}
