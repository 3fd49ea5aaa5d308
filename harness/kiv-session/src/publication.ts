import type { SessionId } from "@quorvane-ai/kiv-brand";
import { errorChain } from "@quorvane-ai/kiv-llm";
import type { ScopeCarrier } from "@quorvane-ai/kiv-scope";
import type { Context } from "@quorvane-ai/trellon";
import type { SessionEvent } from "./event.ts";
import { collectSessionObservers, invokeContainedSessionObservers, settleSessionObservers } from "./observers.ts";
import type { Session } from "./session.ts";

type Standing = "prepared" | "announcing" | "complete" | "detached";

/** Where a session of a store stands, and the way its events reach the listeners. */
export class Publication {
  private standing: Standing = "prepared";
  private carrier: ScopeCarrier | undefined;
  private appending = false;
  private detachRequested = false;
  private readonly deferred: (() => void)[] = [];
  private readonly id: SessionId;
  private readonly ctx: Context;
  private readonly remove: (session: Session) => void;

  /** `remove` takes the session out of the store. */
  constructor(id: SessionId, ctx: Context, remove: (session: Session) => void) {
    this.id = id;
    this.ctx = ctx;
    this.remove = remove;
  }

  /** Throws unless the session can still be published. */
  assertPrepared(): void {
    if (this.standing !== "prepared") throw new Error(`session "${this.id}" can be published only once`);
  }

  /** Throws unless the session may take an event now. */
  assertAppendable(): void {
    if (this.standing === "detached") throw new Error(`session "${this.id}" cannot append outside a SessionStore`);
    if (this.standing !== "complete") {
      throw new Error(`session "${this.id}" cannot append before session/created completes`);
    }
    if (this.appending) throw new Error("session append cannot reenter while another append is being published");
  }

  /** Lets `apply` put the events into the log and calls the listeners. Those are fixed before the log changes. */
  commit(session: Session, events: readonly SessionEvent[], apply: () => void): void {
    this.appending = true;
    try {
      const observers = events.map((event) => this.observersOf("session/event", session, event));
      apply();
      for (const [place, event] of events.entries()) {
        invokeContainedSessionObservers(this.ctx, this.id, "session/event", observers[place] ?? [], session, event);
      }
    } finally {
      this.appending = false;
      this.runDeferred();
      if (this.detachRequested) this.detach(session);
    }
  }

  whenAppendable(action: () => void): void {
    if (this.appending) this.deferred.push(action);
    else action();
  }

  /** Dispatches "session/created". If a listener fails, the session is withdrawn and the failure is rethrown. */
  async announce(session: Session, carrier: ScopeCarrier): Promise<void> {
    this.carrier = carrier;
    this.standing = "announcing";
    try {
      await settleSessionObservers(this.observersOf("session/created", session), session);
    } catch (error) {
      this.detachRequested = true;
      throw error;
    } finally {
      this.standing = "complete";
      if (this.detachRequested) this.detach(session);
    }
  }

  async flush(session: Session): Promise<boolean> {
    const answers = await settleSessionObservers(this.observersOf("session/flush", session), session);
    return answers.some((answer) => answer !== false);
  }

  /** Removes the session from the store: at once, or after the dispatch that is under way. */
  detach(session: Session): void {
    if (this.standing === "detached") return;
    if (this.standing === "announcing" || this.appending) {
      this.detachRequested = true;
      return;
    }
    const wasPublished = this.standing === "complete";
    this.standing = "detached";
    this.remove(session);
    if (wasPublished) this.emitDisposed(session);
  }

  /** As with listeners, a failure doesn't reach the caller of `append`: its events are committed. */
  private runDeferred(): void {
    if (this.deferred.length === 0) return;
    invokeContainedSessionObservers(this.ctx, this.id, "session/event", this.deferred.splice(0));
  }

  private emitDisposed(session: Session): void {
    try {
      const observers = this.observersOf("session/disposed", session);
      invokeContainedSessionObservers(this.ctx, this.id, "session/disposed", observers, session);
    } catch (error) {
      this.ctx.logger.warn("%s", `session "${this.id}": session/disposed dispatch threw: ${errorChain(error)}`);
    }
  }

  private observersOf(name: Parameters<typeof collectSessionObservers>[2], ...args: unknown[]) {
    if (this.carrier === undefined) throw new Error(`session "${this.id}" is not published`);
    return collectSessionObservers(this.ctx, this.carrier, name, ...args);
  }
}
