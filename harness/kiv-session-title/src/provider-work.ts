import type { Session, SessionSeq, SessionTitle } from "@quorvane-ai/kiv-session";
import { acceptedTitle, type TitleProvider, type TitleRoute } from "./provider.ts";
import type { TitleLog } from "./title-log.ts";
import { titleMessagesOf } from "./user-messages.ts";

/** A provider that ignores its signal holds up the end of a run no longer than this. */
const DRAIN_MS = 1000;

/** One title that the provider is to write. Whatever makes it stale aborts it, so a late result is never stored. */
interface Work {
  /** The latest message that the provider gets. */
  readonly throughSeq: SessionSeq;
  readonly controller: AbortController;
  isStarted: boolean;
}

/** A registered provider with its work: at most one piece for a session, which is pending at first and then active. */
export class ProviderWork {
  readonly provider: TitleProvider;
  private readonly log: TitleLog;
  private readonly bySession = new Map<Session, Work>();
  /** Those that were superseded too, until the provider has ended them. */
  private readonly calls = new Set<Promise<unknown>>();

  constructor(provider: TitleProvider, log: TitleLog) {
    this.provider = provider;
    this.log = log;
  }

  /** Notes that a title is due. It waits for the agent's request, which tells the route and is not to be held up. */
  schedule(session: Session, throughSeq: SessionSeq): void {
    this.supersede(session, "newer user message superseded title generation");
    this.bySession.set(session, { throughSeq, controller: new AbortController(), isStarted: false });
  }

  /** Starts the session's pending work in the background, if it has some. */
  startPending(session: Session, route: TitleRoute): void {
    const work = this.bySession.get(session);
    if (work === undefined || work.isStarted) return;
    work.isStarted = true;
    const { signal } = work.controller;
    this.start(session, work, route, signal).catch((error: unknown) => {
      if (!signal.aborted) this.log.warn(session, "automatic title generation", error);
    });
  }

  /** Asks the provider now, in place of any earlier work. */
  refresh(session: Session, throughSeq: SessionSeq, route?: TitleRoute, upstream?: AbortSignal): Promise<SessionTitle> {
    this.supersede(session, "explicit refresh superseded title generation");
    const work = { throughSeq, controller: new AbortController(), isStarted: true };
    this.bySession.set(session, work);
    const { signal } = work.controller;
    return this.start(session, work, route, upstream ? AbortSignal.any([signal, upstream]) : signal);
  }

  supersede(session: Session, reason: string): void {
    const work = this.bySession.get(session);
    this.bySession.delete(session);
    work?.controller.abort(new Error(reason));
  }

  /** Drops all work at once, and settles when the provider's calls have ended or had their time to. */
  async close(): Promise<void> {
    const reason = `session-title provider "${this.provider.id}" was disposed`;
    for (const session of this.bySession.keys()) this.supersede(session, reason);
    const overdue = Promise.withResolvers<void>();
    const timer = setTimeout(overdue.resolve, DRAIN_MS);
    await Promise.race([Promise.allSettled(this.calls), overdue.promise]);
    clearTimeout(timer);
  }

  private start(session: Session, work: Work, route: TitleRoute | undefined, signal: AbortSignal) {
    const call = this.runProvider(session, work, route, signal).finally(() => {
      this.calls.delete(call);
      if (this.bySession.get(session) === work) this.bySession.delete(session);
    });
    this.calls.add(call);
    return call;
  }

  private async runProvider(
    session: Session,
    { throughSeq }: Work,
    route: TitleRoute | undefined,
    signal: AbortSignal,
  ): Promise<SessionTitle> {
    const { log, provider } = this;
    const currentTitle = await log.ensureFallback(session);
    this.assertCurrent(session, signal);
    const messages = titleMessagesOf(session, throughSeq);
    const known = { ...(route && { route }), ...(currentTitle && { currentTitle }) };
    const result = await provider.generate({ session, messages, ...known, signal });
    this.assertCurrent(session, signal);
    return log.append(session, acceptedTitle(provider, result, messages, log.config.maxTitleBytes));
  }

  private assertCurrent(session: Session, signal: AbortSignal): void {
    signal.throwIfAborted();
    if (!this.log.isWritable(session)) throw new Error("session title generation state changed without cancellation");
  }
}
