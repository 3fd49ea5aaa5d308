import type { SessionLogOffset } from "@quorvane-ai/kiv-brand";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { SessionEvent, SessionHeader } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "./definition.ts";

/** One projection of one log, folded up to and including the event at `observedSeq`; -1 is before the first. */
export interface Cell {
  readonly definition: ProjectionDefinition<unknown>;
  state: unknown;
  observedSeq: number;
  /** Absent until somebody reads it after a change of the state. */
  view?: { readonly value: unknown } | undefined;
}

/** What a log says before its first event. A session is one. */
export interface LogOrigin {
  readonly header: SessionHeader;
  readonly inheritedEventCount: SessionLogOffset;
}

/** The seq of the last event before a place in a log; -1 at its start. */
export function cursorBefore(offset: number): number {
  return offset - 1;
}

export function newCell(definition: ProjectionDefinition<unknown>, origin: LogOrigin): Cell {
  return { definition, state: definition.init(origin.header, origin.inheritedEventCount), observedSeq: -1 };
}

/** Folds the events up to and including `through`. When it fails, the cell stays at the last event that went well. */
export function advanceCell(cell: Cell, eventAt: (seq: number) => SessionEvent | undefined, through: number): void {
  const { definition } = cell;
  for (let seq = cell.observedSeq + 1; seq <= through; seq += 1) {
    const event = eventAt(seq);
    if (event?.seq !== seq) {
      const key = JSON.stringify(definition.key);
      throw new HarnessError(`session projection ${key} cannot advance across missing seq ${seq}`, "SESSION_EVENT_GAP");
    }
    const state = definition.apply(cell.state, event);
    if (state !== cell.state) cell.view = undefined;
    cell.state = state;
    cell.observedSeq = seq;
  }
}

/** What clients see of the cell. A projection without a wire has no views. */
export function viewOf(cell: Cell): unknown {
  const { wire } = cell.definition;
  cell.view ??= { value: wire?.viewSchema.parse(wire.view(cell.state)) };
  return cell.view.value;
}
