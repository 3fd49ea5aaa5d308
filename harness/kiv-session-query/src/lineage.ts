import type { SessionId } from "@quorvane-ai/kiv-session";
import type { SessionRecord } from "./session-record.ts";

export interface DescendantNode {
  readonly session: SessionRecord;
  readonly descendants: readonly DescendantNode[];
}

export interface SessionLineage {
  readonly target: SessionRecord;
  /** The nearest first. */
  readonly ancestors: readonly SessionRecord[];
  /** Whether the ancestors lead to a session without a parent. */
  readonly complete: boolean;
  readonly descendants: readonly DescendantNode[];
}

export function lineageOf(target: SessionRecord, records: readonly SessionRecord[]): SessionLineage {
  const byId = new Map(records.map((record) => [record.header.id, record]));
  const ancestors = new Set<SessionRecord>();
  let parentId = target.header.parentSession;
  // A damaged header could make a session its own ancestor.
  for (let parent = target; parentId !== undefined; parentId = parent.header.parentSession) {
    const next = byId.get(parentId);
    if (next === undefined || next === target || ancestors.has(next)) break;
    ancestors.add(next);
    parent = next;
  }
  const children = Map.groupBy(records, ({ header }) => header.parentSession);
  return {
    target,
    ancestors: [...ancestors],
    complete: parentId === undefined,
    descendants: buildDescendants(children, target.header.id),
  };
}

/** The tree below a session. It may be of any depth. */
export function buildDescendants(
  childrenByParent: ReadonlyMap<SessionId | undefined, readonly SessionRecord[]>,
  sessionId: SessionId,
): DescendantNode[] {
  const tree: DescendantNode[] = [];
  const open = [{ id: sessionId, descendants: tree }];
  for (let parent = open.pop(); parent !== undefined; parent = open.pop()) {
    for (const session of childrenByParent.get(parent.id) ?? []) {
      const { id } = session.header;
      // Each session has one parent, so only the first can come round again.
      if (id === sessionId) continue;
      const descendants: DescendantNode[] = [];
      parent.descendants.push({ session, descendants });
      open.push({ id, descendants });
    }
  }
  return tree;
}
