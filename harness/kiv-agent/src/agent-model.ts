/*
 * Works out the model anew on each call, from the session's recorded selections first and the
 * agent's options second. `select` only appends an event to the session, and `current` sees it
 * once `readState` reports it.
 */
import type { Session } from "@quorvane-ai/kiv-session";
import type { AgentOptions } from "./agent.ts";
import { type ModelSelection, type RecordedSelections, selectionEquals, selectionOf } from "./model-selection.ts";

/** Which model an agent asks: what its session has on record, else what its options say at the moment. */
export class AgentModel {
  private readonly readState: () => RecordedSelections;
  private readonly session: Session;
  private readonly options: AgentOptions;

  constructor(readState: () => RecordedSelections, session: Session, options: AgentOptions) {
    this.readState = readState;
    this.session = session;
    this.options = options;
  }

  current(): ModelSelection | undefined {
    const recorded = this.recorded();
    if (recorded !== undefined) return selectionOf(recorded);
    const { provider, model, reasoningEffort } = this.options;
    // An empty string counts as unset, and one without the other gives no selection.
    if (!provider || !model) return undefined;
    return { provider, model, ...(reasoningEffort !== undefined && { reasoningEffort }) };
  }

  /** Takes effect with the next step. */
  select(selection: ModelSelection): void {
    const recorded = this.recorded();
    // Compared with the record alone, so choosing what the options already say is still recorded
    // and outlasts a change of them.
    if (recorded !== undefined && selectionEquals(recorded, selection)) return;
    this.session.append("model/selection", selectionOf(selection));
  }

  private recorded(): ModelSelection | undefined {
    const { pending, lastUsed } = this.readState();
    return pending ?? lastUsed;
  }
}
