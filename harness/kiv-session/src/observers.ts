import type { SessionId } from "@quorvane-ai/kiv-brand";
import { errorChain } from "@quorvane-ai/kiv-llm";
import type { ScopeCarrier } from "@quorvane-ai/kiv-scope";
import { isPromiseLike } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import type { Session } from "./session.ts";
import type { SessionEvent } from "./event.ts";

declare module "@quorvane-ai/trellon" {
  interface Events {
    /** A session was published. It takes no events before all listeners are done; a failure withdraws it. */
    "session/created"(session: Session): unknown;
    /** An event was committed. Listeners can't append to the same session before `append` has returned. */
    "session/event"(session: Session, event: SessionEvent): unknown;
    /**
     * Whoever stores the session makes all its events durable. Others answer `false`. Only `sessions.flush` dispatches
     * this.
     */
    "session/flush"(session: Session): unknown;
    /** A session has left the store. */
    "session/disposed"(session: Session): unknown;
  }
}

export type SessionObserver = (...args: unknown[]) => unknown;

/** The listeners of a session's event, to be called later. An "internal/dispatch" listener may refuse by throwing. */
export function collectSessionObservers(
  ctx: Context,
  carrier: ScopeCarrier,
  name: "session/created" | "session/event" | "session/flush" | "session/disposed",
  ...args: unknown[]
): SessionObserver[] {
  return ctx.events.dispatch("emit", [carrier, name, ...args]);
}

/** Calls each listener, waits for none, and keeps their failures from the caller and from each other. */
export function invokeContainedSessionObservers(
  ctx: Context,
  id: SessionId,
  name: string,
  observers: readonly SessionObserver[],
  ...args: unknown[]
): void {
  const warn = (what: string, error: unknown): void =>
    ctx.logger.warn("%s", `session "${id}": ${name} listener ${what}: ${errorChain(error)}`);
  for (const observer of observers) {
    try {
      const result = observer(...args);
      if (isPromiseLike(result)) result.then(undefined, (error: unknown) => warn("rejected", error));
    } catch (error) {
      warn("threw", error);
    }
  }
}

/** The answers of all listeners. Waits until all have settled, and fails with what the first failing one failed with. */
export async function settleSessionObservers(
  observers: readonly SessionObserver[],
  session: Session,
): Promise<unknown[]> {
  const outcomes = await Promise.allSettled(observers.map(async (observer) => observer(session)));
  return outcomes.map((outcome) => {
    if (outcome.status === "rejected") throw outcome.reason;
    return outcome.value;
  });
}
