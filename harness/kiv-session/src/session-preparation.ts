import type { Session } from "./session.ts";

export interface SessionPreparationOptions {
  /** Gives back what the setup of the session held. */
  readonly release?: () => void;
}

/** Holds an unpublished session while it is set up. It ends with the setup, whether that succeeded or not. */
export class SessionPreparation implements Disposable {
  readonly session: Session;
  readonly options: SessionPreparationOptions;
  released = false;

  private constructor(session: Session, options: SessionPreparationOptions) {
    this.session = session;
    this.options = options;
  }

  static create(session: Session, options: SessionPreparationOptions = {}): SessionPreparation {
    return new SessionPreparation(session, options);
  }

  [Symbol.dispose](): void {
    if (this.released) return;
    this.released = true;
    this.options.release?.();
  }
}
