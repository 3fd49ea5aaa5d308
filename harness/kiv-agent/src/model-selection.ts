/*
 * Folds a session's log into two selections: the one its latest request used and the one chosen
 * since but not yet used. A selection event sets the pending one; a request header replaces the
 * used one and clears the pending one once they match. Folding never changes a state in place, and
 * a stored state must pass a shape check before it is taken up again.
 */
import type { ReasoningEffortId } from "@quorvane-ai/kiv-brand";
import type { SessionEvent } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { requestProposal } from "./request-proposal.ts";

export interface ModelSelection {
  readonly provider: string;
  readonly model: string;
  readonly reasoningEffort?: ReasoningEffortId;
}

/** The selections that a session has on record. */
export interface RecordedSelections {
  /** Selected, but not yet used by a request. */
  readonly pending?: ModelSelection;
  readonly lastUsed?: ModelSelection;
}

export const modelSelectionProjection: ProjectionDefinition<RecordedSelections> = {
  key: "model-selection",
  stateVersion: 1,
  stateSchema: { parse: parseSelections },
  init: () => ({}),
  apply: foldSelection,
};

function foldSelection(state: RecordedSelections, event: SessionEvent): RecordedSelections {
  if (event.type === "model/selection") return { ...state, pending: selectionOf(event.data) };
  if (event.type !== "request/header") return state;
  // Defaults are stripped first, so an effort that the model filled in neither counts as chosen
  // nor keeps an equal pending selection from being cleared.
  const lastUsed = selectionOf(requestProposal(event.data.header));
  const { pending } = state;
  // A selection made while the step was under way is for the next one.
  return pending === undefined || selectionEquals(pending, lastUsed) ? { lastUsed } : { pending, lastUsed };
}

/** The selection alone, out of anything that holds one. */
export function selectionOf({ provider, model, reasoningEffort }: ModelSelection): ModelSelection {
  // An absent effort leaves no key at all, so strict deep comparisons don't trip over an undefined
  // member.
  return { provider, model, ...(reasoningEffort !== undefined && { reasoningEffort }) };
}

export function selectionEquals(a: ModelSelection, b: ModelSelection): boolean {
  return a.provider === b.provider && a.model === b.model && a.reasoningEffort === b.reasoningEffort;
}

function parseSelections(value: unknown): RecordedSelections {
  const { pending, lastUsed } = value as Record<keyof RecordedSelections, unknown>;
  for (const selection of [pending, lastUsed]) {
    if (selection !== undefined && !isSelection(selection)) throw new TypeError("stored model selection is malformed");
  }
  return value as RecordedSelections;
}

function isSelection(value: unknown): value is ModelSelection {
  if (typeof value !== "object" || value === null) return false;
  const { provider, model, reasoningEffort } = value as Record<keyof ModelSelection, unknown>;
  // A missing effort is swapped for a string, so one check covers required and optional members.
  return [provider, model, reasoningEffort ?? ""].every((member) => typeof member === "string");
}
