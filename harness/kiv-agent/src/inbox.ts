import type { MessageId } from "@quorvane-ai/kiv-brand";
import { isMessageOf, type UserMessage } from "@quorvane-ai/kiv-llm";
import type { SessionEvent, SessionEvents } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { isCount } from "@quorvane-ai/kiv-util-values";

export type InboxTarget = "next-turn" | "next-step";
export type InboxSplice = SessionEvents["agent/inbox/spliced"];

export interface InboxState {
  readonly nextTurn: readonly UserMessage[];
  readonly nextStep: readonly UserMessage[];
}

/** The messages that wait for an agent. They are kept in the session's log, so they survive a restart. */
export interface AgentInbox extends InboxState {
  readonly hasPending: boolean;
  /** Takes a message out. Nothing if it isn't waiting any more. */
  remove(id: MessageId): UserMessage | undefined;
  /** Puts a message before those that wait. */
  prepend(target: InboxTarget, message: UserMessage): void;
}

interface FoldedInbox extends InboxState {
  readonly inheritedEventCount: number;
}

export const inboxProjection: ProjectionDefinition<FoldedInbox> = {
  key: "agent-inbox",
  stateVersion: 2,
  stateSchema: { parse: parseInbox },
  init: (_, inheritedEventCount) => ({ nextTurn: [], nextStep: [], inheritedEventCount }),
  apply: foldInbox,
};

function foldInbox(state: FoldedInbox, event: SessionEvent): FoldedInbox {
  // What waited in the session that this one began as is that session's business: here it would run a second time.
  if (event.type !== "agent/inbox/spliced" || event.seq < state.inheritedEventCount) return state;
  try {
    return { ...state, ...spliceInbox(state, event.data) };
  } catch (error) {
    throw new Error(`invalid persisted inbox splice at session seq ${event.seq}`, { cause: error });
  }
}

/** The inbox after a splice. Throws if the splice doesn't fit, or if a message would wait twice. */
export function spliceInbox(state: InboxState, { target, start, removedCount = 0, inserted }: InboxSplice): InboxState {
  const queue = target === "next-turn" ? state.nextTurn : state.nextStep;
  if (!isCount(start) || !isCount(removedCount) || start + removedCount > queue.length) {
    throw new Error("invalid inbox splice");
  }
  const changed = queue.toSpliced(start, removedCount, ...inserted);
  const next = target === "next-turn" ? { ...state, nextTurn: changed } : { ...state, nextStep: changed };
  if (inserted.length > 0) assertUnique([...next.nextTurn, ...next.nextStep]);
  return next;
}

function assertUnique(messages: readonly UserMessage[]): void {
  const ids = new Set<MessageId>();
  for (const { id } of messages) {
    if (ids.has(id)) throw new Error(`message "${id}" is already pending`);
    ids.add(id);
  }
}

function parseInbox(value: unknown): FoldedInbox {
  const { nextTurn, nextStep, inheritedEventCount } = value as Record<keyof FoldedInbox, unknown>;
  const isQueue = (queue: unknown): boolean =>
    Array.isArray(queue) && queue.every((message) => isMessageOf("user", message));
  if (isQueue(nextTurn) && isQueue(nextStep) && isCount(inheritedEventCount)) return value as FoldedInbox;
  throw new TypeError("stored inbox is malformed");
}
