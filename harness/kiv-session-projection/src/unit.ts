import type { Session } from "@quorvane-ai/kiv-session";
import { deepEqualJson } from "@quorvane-ai/kiv-util-values";
import { advanceCell, type Cell, cursorBefore, newCell, viewOf } from "./cell.ts";
import type { ProjectionDefinition } from "./definition.ts";

/** A registered projection with its cells. These go with their sessions. */
export class ProjectionUnit {
  readonly definition: ProjectionDefinition<unknown>;
  /** How many registrations hold it. */
  refs = 0;
  private readonly cells = new WeakMap<Session, Cell>();
  /**
   * How far listeners have been notified. A read goes to the end of the log at once, while the events of a batch are told one
   * by one: so these aren't the cells that are read.
   */
  private readonly toldCells = new WeakMap<Session, Cell>();

  constructor(definition: ProjectionDefinition<unknown>) {
    this.definition = definition;
  }

  /** The cell as it stands, however old it is. */
  peek(session: Session): Cell | undefined {
    return this.cells.get(session);
  }

  /** The cell after all events of the session. */
  cellFor(session: Session): Cell {
    const cell = this.cells.get(session) ?? newCell(this.definition, session);
    advance(cell, session, cursorBefore(session.seq));
    this.install(session, cell);
    return cell;
  }

  /** Takes over a cell that was folded elsewhere, unless the session's own one is as far. */
  install(session: Session, cell: Cell): void {
    const current = this.cells.get(session);
    if (current === undefined || current.observedSeq < cell.observedSeq) this.cells.set(session, cell);
  }

  /** The view after the event, if the event changed it. */
  changeAt(session: Session, seq: number): { readonly view: unknown } | undefined {
    const cell = this.toldCells.get(session) ?? this.copyBefore(session, seq);
    this.toldCells.set(session, cell);
    advance(cell, session, seq - 1);
    const before = soundViewOf(cell);
    advance(cell, session, seq);
    const view = viewOf(cell);
    this.install(session, { ...cell });
    return deepEqualJson(before, view) ? undefined : { view };
  }

  private copyBefore(session: Session, seq: number): Cell {
    const current = this.cells.get(session);
    return current !== undefined && current.observedSeq < seq ? { ...current } : newCell(this.definition, session);
  }
}

/** A view that fails was reported with the event that made it. It mustn't keep the next change from being announced. */
function soundViewOf(cell: Cell): unknown {
  try {
    return viewOf(cell);
  } catch {
    return undefined;
  }
}

function advance(cell: Cell, session: Session, through: number): void {
  advanceCell(cell, (seq) => session.eventAt(seq), through);
}
