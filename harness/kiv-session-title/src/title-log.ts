import { errorChain } from "@quorvane-ai/kiv-llm";
import { foldSessionTitle, type Session, type SessionEvents, type SessionTitle } from "@quorvane-ai/kiv-session";
import { type Context, FiberState } from "@quorvane-ai/trellon";
import type { SessionTitleConfig } from "./config.ts";
import { fallbackTitle } from "./title-text.ts";
import { titleMessagesOf } from "./user-messages.ts";

/** Reads and writes the titles in the logs of live sessions, for as long as the service is active. */
export class TitleLog {
  readonly config: SessionTitleConfig;
  private readonly ctx: Context;

  constructor(ctx: Context, config: SessionTitleConfig) {
    this.ctx = ctx;
    this.config = config;
  }

  get isActive(): boolean {
    return this.ctx.fiber.state === FiberState.active;
  }

  isWritable(session: Session): boolean {
    return this.isActive && this.ctx.sessions.get(session.id) === session;
  }

  assertWritable(session: Session): void {
    if (!this.isActive) throw new Error("session-title service is not active");
    if (!this.isWritable(session)) throw new Error(`session "${session.id}" is not live in this store`);
  }

  current(session: Session): SessionTitle | undefined {
    return foldSessionTitle(session.snapshotEvents());
  }

  append(session: Session, data: SessionEvents["session/title"]): SessionTitle {
    const title = foldSessionTitle([session.append("session/title", data)]);
    if (title === undefined) throw new Error("renamed title failed to fold");
    return title;
  }

  /** Looks and writes in one synchronous stretch, so concurrent callers share one write. */
  async ensureFallback(session: Session): Promise<SessionTitle | undefined> {
    // The caller may be a listener of the session, which must not append.
    await Promise.resolve();
    this.assertWritable(session);
    const current = this.current(session);
    if (current !== undefined) return current;
    const [first] = titleMessagesOf(session);
    if (first === undefined) return undefined;
    const title = fallbackTitle(first.text, this.config.fallbackMaxWords, this.config.fallbackMaxBytes);
    if (title === "") return undefined;
    return this.append(session, { title, messageSeqs: [first.seq], source: { kind: "fallback" } });
  }

  /** A title is never worth a turn: what fails in the background only warns, and not even that during a shutdown. */
  warn(session: Session, what: string, error: unknown): void {
    if (this.isActive) this.ctx.logger.warn("%s", `session "${session.id}": ${what} failed: ${errorChain(error)}`);
  }
}
