/*
 * Keeps the list of a session's children in that session's own log. A start appends a
 * "subagent/catalog" event, the projection folds those events into facts, and the entries are
 * mapped from the facts when somebody reads them. The log's names for a child's id and creation
 * time differ from those of an entry, so writing and reading rename them in opposite directions.
 */
import type { Session, SessionId } from "@quorvane-ai/kiv-session";
import { type CatalogFact, nativeCatalogFact } from "@quorvane-ai/kiv-session-format";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { isCount, isRecord } from "@quorvane-ai/kiv-util-values";

/** A child, as its parent's log knows it. */
export interface CatalogEntry extends Pick<CatalogFact, "mode" | "label" | "name"> {
  readonly id: SessionId;
  readonly createdAt: number;
}

interface CatalogState {
  readonly inheritedEventCount: number;
  readonly facts: readonly CatalogFact[];
}

/** The children of a session, oldest first. Those of the session that it was forked from aren't its own. */
export const subagentCatalogProjectionDefinition: ProjectionDefinition<CatalogState, readonly CatalogEntry[]> = {
  key: "subagentCatalog",
  stateVersion: 1,
  stateSchema: { parse: parseState },
  init: (_, inheritedEventCount) => ({ inheritedEventCount, facts: [] }),
  // With an inherited count of 5, the event with seq 4 is skipped and the one with seq 5 is kept.
  // The state is replaced, not changed, and an event that doesn't count returns the same object.
  apply: (state, event) =>
    event.type === "subagent/catalog" && event.seq >= state.inheritedEventCount
      ? { ...state, facts: [...state.facts, event.data] }
      : state,
  wire: { view: subagentCatalogEntries, viewSchema: { parse: parseEntries }, summary: false },
};

export function subagentCatalogEntries({ facts }: CatalogState): CatalogEntry[] {
  return facts.map(({ version: _, childId, childCreatedAt, ...rest }) => ({
    id: childId as SessionId,
    createdAt: childCreatedAt,
    ...rest,
  }));
}

/** Each fact has the oldest version that can hold it. */
export function appendCatalogFact(parent: Session, { id, createdAt, ...rest }: CatalogEntry): void {
  // An unnamed continuable child gets version 0 and an unnamed external one 2. A name makes it 3
  // in either mode.
  const unnamedVersion = rest.mode === "external" ? 2 : 0;
  const version = rest.name === undefined ? unnamedVersion : 3;
  parent.append("subagent/catalog", { version, childId: id, childCreatedAt: createdAt, ...rest });
}

function parseState(value: unknown): CatalogState {
  if (!isRecord(value) || !isCount(value.inheritedEventCount) || !Array.isArray(value.facts)) {
    throw new TypeError("stored subagent catalog is malformed");
  }
  return { inheritedEventCount: value.inheritedEventCount, facts: value.facts.map((fact) => nativeCatalogFact(fact)) };
}

function parseEntries(value: unknown): readonly CatalogEntry[] {
  if (Array.isArray(value)) return value;
  throw new TypeError("a subagent catalog is a list");
}
