import type { Session, SessionEvent, SessionId } from "@quorvane-ai/kiv-session";

/** A stored session, made ready without being live. */
export interface PreparedSession {
  readonly session: Session;
  readonly events: readonly SessionEvent[];
  /** Of the stored log that it was made from. */
  readonly revision: string;
}

/** Keeps some prepared sessions for the next who asks, and all that somebody still looks at. */
export class PreparedSessions {
  private readonly capacity: number;
  /** The one that was used last is at the end. */
  private readonly byId = new Map<SessionId, PreparedSession>();
  private readonly pins = new Map<PreparedSession, number>();

  constructor(capacity: number) {
    this.capacity = capacity;
  }

  /** The session, if it was made from the log as it is now. */
  find(id: SessionId, revision: string): PreparedSession | undefined {
    const prepared = this.byId.get(id);
    if (prepared?.revision !== revision) return undefined;
    return this.keep(prepared);
  }

  keep(prepared: PreparedSession): PreparedSession {
    this.byId.delete(prepared.session.id);
    this.byId.set(prepared.session.id, prepared);
    return prepared;
  }

  pin(prepared: PreparedSession): void {
    this.pins.set(prepared, (this.pins.get(prepared) ?? 0) + 1);
  }

  unpin(prepared: PreparedSession): void {
    const left = (this.pins.get(prepared) ?? 1) - 1;
    if (left > 0) {
      this.pins.set(prepared, left);
      return;
    }
    this.pins.delete(prepared);
    for (const [id, candidate] of this.byId) {
      if (this.byId.size <= this.capacity) return;
      if (!this.pins.has(candidate)) this.byId.delete(id);
    }
  }
}
