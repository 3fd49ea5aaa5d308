import type {} from "@quorvane-ai/kiv-agent";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { Session, SessionEvent, SessionTitle } from "@quorvane-ai/kiv-session";
import { type Context, FiberState, Service } from "@quorvane-ai/trellon";
import { resolveSessionTitleConfig, type SessionTitleConfig } from "./config.ts";
import { ProviderWork } from "./provider-work.ts";
import { assertProvider, type TitleProvider, type TitleRoute } from "./provider.ts";
import { TitleLog } from "./title-log.ts";
import { normalizeSessionTitle } from "./title-text.ts";
import { sessionTitleUserMessageOf, titleMessagesOf } from "./user-messages.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    sessionTitle: SessionTitleService;
  }
}

export class SessionTitleInvalidError extends HarnessError {
  constructor() {
    super("session title must contain visible characters", "SESSION_TITLE_INVALID");
  }
}

/**
 * The titles of live sessions. Each is an event in the session's log, and the last one counts: first the start of the
 * first prompt, then what a provider writes beside the turn. A title that the user has set stays.
 */
export class SessionTitleService extends Service {
  static readonly inject = ["sessions"];

  private readonly log: TitleLog;
  private registration: ProviderWork | undefined;

  constructor(ctx: Context, config: SessionTitleConfig) {
    super(ctx, "sessionTitle");
    this.log = new TitleLog(ctx, resolveSessionTitleConfig(config));
    ctx.on("session/event", (session, event) => {
      if (event.type === "user/message") this.onUserMessage(session, event);
      else if (event.type === "request/header") this.onRequest(session, event.data.header.config);
    });
    // A request like the one before it leaves no new header in the log.
    ctx.on("agent/request", ({ agent, request }) => this.onRequest(agent.session, request));
    ctx.on("session/disposed", (session) => this.registration?.supersede(session, "the session was disposed"));
    ctx.effect(() => () => this.registration?.close(), "sessionTitle lifetime");
  }

  get(session: Session): SessionTitle | undefined {
    return this.log.current(session);
  }

  /** Sets the user's own title. Later prompts don't change it. */
  rename(session: Session, text: string): SessionTitle {
    this.log.assertWritable(session);
    const title = normalizeSessionTitle(text, this.log.config.maxTitleBytes);
    if (title === "") throw new SessionTitleInvalidError();
    this.registration?.supersede(session, "user rename superseded automatic title generation");
    return this.log.append(session, { title, messageSeqs: [], source: { kind: "user" } });
  }

  /** Answers the session's title, after cutting one from its first prompt if it had none. */
  ensureFallback(session: Session): Promise<SessionTitle | undefined> {
    return this.log.ensureFallback(session);
  }

  /** Asks the provider now, also after a rename. Without a provider or a prompt it is `ensureFallback`. */
  async refresh(session: Session, signal?: AbortSignal): Promise<SessionTitle | undefined> {
    this.log.assertWritable(session);
    const latest = titleMessagesOf(session).at(-1);
    if (this.registration === undefined || latest === undefined) return this.ensureFallback(session);
    const config = session.requestHeader()?.config;
    return this.registration.refresh(session, latest.seq, config && routeOf(config), signal);
  }

  /** Sets the one provider. Its disposal settles when its calls have ended; another may register as soon as it begins. */
  register(provider: TitleProvider): () => Promise<void> {
    assertProvider(provider);
    if (this.registration !== undefined) {
      throw new Error(`session-title provider "${this.registration.provider.id}" is already registered`);
    }
    return this.ctx.effect(() => {
      const registration = new ProviderWork(provider, this.log);
      this.registration = registration;
      return () => {
        this.registration = undefined;
        return registration.close();
      };
    }, "sessionTitle.register()");
  }

  private onUserMessage(session: Session, event: SessionEvent): void {
    if (sessionTitleUserMessageOf(event) === undefined) return;
    if (this.log.isActive && this.isTitleDue(session)) this.registration?.schedule(session, event.seq);
    this.writeFallback(session).catch((error: unknown) => this.log.warn(session, "fallback title update", error));
  }

  private onRequest(session: Session, config: TitleRoute): void {
    if (this.log.isActive) this.registration?.startPending(session, routeOf(config));
  }

  private isTitleDue(session: Session): boolean {
    if (this.registration === undefined) return false;
    const current = this.get(session);
    if (this.registration.provider.automatic === "all-prompts") return current?.source.kind !== "user";
    // A fork's first prompt is another session's, and a subagent's was written by a model.
    const { isSeeded, origin } = session.header;
    return current === undefined && !isSeeded && origin !== "subagent" && titleMessagesOf(session).length === 1;
  }

  private async writeFallback(session: Session): Promise<void> {
    const { fiber } = this.ctx;
    if (fiber.state === FiberState.loading) await fiber;
    if (this.log.isWritable(session)) await this.ensureFallback(session);
  }
}

function routeOf({ provider, model }: TitleRoute): TitleRoute {
  return { provider, model };
}
