import type { UserMessage } from "@quorvane-ai/kiv-llm";
import type { Session } from "@quorvane-ai/kiv-session";
import type { PreStep } from "./agent-events.ts";

/**
 * A step that was to answer somebody, and has nothing to enter, ends the turn without a request. Context that is added
 * to such a step would have the model asked for no reason.
 */
export function leadsToRequest({ step, messages, signal }: PreStep, entering: readonly UserMessage[]): boolean {
  return !signal.aborted && (entering.length > 0 || (step > 1 && messages.length === 0));
}

interface SurfaceIndex {
  readonly replaceGeneration: number;
  readonly byKind: Map<string, UserMessage[]>;
  indexedNodes: number;
}

const indexes = new WeakMap<Session, SurfaceIndex>();

/**
 * The user messages of one source kind that are on the surface, oldest first, as they were entered. Cheap enough for
 * every step: the whole surface is read only after a replacement.
 */
export function visibleMessagesOf(session: Session, kind: string): readonly UserMessage[] {
  const { nodes, replaceGeneration } = session.surface;
  let index = indexes.get(session);
  if (index?.replaceGeneration !== replaceGeneration) {
    index = { replaceGeneration, byKind: new Map(), indexedNodes: 0 };
    indexes.set(session, index);
  }
  for (const seq of nodes.slice(index.indexedNodes)) {
    const event = session.eventAt(seq);
    if (event?.type !== "user/message") continue;
    const messages = index.byKind.get(event.data.source.kind);
    if (messages) messages.push(event.data);
    else index.byKind.set(event.data.source.kind, [event.data]);
  }
  index.indexedNodes = nodes.length;
  return index.byKind.get(kind) ?? [];
}
