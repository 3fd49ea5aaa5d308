/*
 * Holds at most one remote assist session and carries it from opening to end. open asks the cloud
 * for a session id, issues a local credential with the same lifetime and sets up a channel. A
 * visit that arrives over the channel goes through admit, which judges it, logs it and, if it may
 * pass, sends it on under that credential. User, timer, cloud and server stop all end a session
 * through finish, and the shared current field decides which session counts.
 */
import { ApiError } from "@plenvaro/api";
import type { AssistAuditEntry, AssistView, RemoteAssistPort } from "@plenvaro/api/routes/cloud/remote-assist";
import type { Actor } from "@plenvaro/contracts";
import { socketBaseOf } from "@plenvaro/contracts/cloud/addresses";
import type { SessionFrame } from "@plenvaro/contracts/cloud/channel-frames";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { z } from "zod";
import {
  askCloud,
  type CloudCall,
  cloudAnswerOf,
  type CloudLink,
  cloudLinkIn,
  NOT_LINKED,
} from "../assembly/cloud-link.ts";
import type { Environment, Server } from "../assembly/server.ts";
import { type Admission, Channel, refusal, socketCloudBase, type Visit } from "../cloud-channel/index.ts";
import type { AssistAudit } from "./audit.ts";
import { reasonAgainst, termsFor } from "./helper-visits.ts";
import { redactText } from "./redaction.ts";

interface Session {
  session_id: string;
  /** Who opened it. The support person has that person's rights at most. */
  host: Actor;
  expires_at: string;
  /** Never leaves this process. */
  localToken: string;
  channel: Channel;
  expiry: NodeJS.Timeout;
  /**
   * Undefined while no support person is there, and admit then refuses every visit.
   */
  helper_name?: string | undefined;
  /**
   * The last replay reported, kept so that a repeat is neither logged nor sent again.
   */
  replayId?: string;
}

type EndReason = "user" | "expired" | "cloud" | "server_stopped";

const SESSIONS_PATH = "/v1/assist/sessions";
const Issued = z.object({ data: z.object({ session_id: z.string().min(1).max(200) }) });
const NOT_OPENED = "远程协助没能开起来。";
/** Nothing depends on the answer, and a server that stops waits for it. */
const NOTICE_TIMEOUT_MS = 3_000;

export function assistCloudBase(env: Environment): string | undefined {
  return socketCloudBase(env, "PLENVARO_ASSIST_CLOUD_URL");
}

export function assistConnectUrl(cloudBase: string, session_id: string): string {
  return `${socketBaseOf(cloudBase)}/v1/assist/connect?session_id=${encodeURIComponent(session_id)}`;
}

/** The server's one session with a support person. Only the brand in which it was opened sees it. */
export class RemoteAssist implements RemoteAssistPort {
  private readonly server: Server;
  private readonly log: AssistAudit;
  private readonly stopping = new AbortController();
  /**
   * By workspace, with the latest end only. It lives in memory, so a restart empties it.
   */
  private readonly lastEnded = new Map<string, { at: string; reason: EndReason }>();
  private current: Session | undefined;
  /**
   * True while open waits for the cloud. current is still empty then, so without this flag a
   * second call would pass the same check.
   */
  private isOpening = false;

  constructor(server: Server, log: AssistAudit) {
    this.server = server;
    this.log = log;
    server.onStop(() => {
      // Aborted first, so that an open still waiting for the cloud can't begin a session after
      // this handler has looked for one.
      this.stopping.abort();
      return this.current && this.finish(this.current, "server_stopped");
    });
  }

  view({ workspace_id }: Actor): AssistView {
    const session = this.sessionIn(workspace_id);
    if (!session) return { state: "none", last_ended: this.lastEnded.get(workspace_id) };
    const { session_id, helper_name, expires_at, channel } = session;
    const onlineState = helper_name === undefined ? "waiting" : "active";
    // An offline channel shows as connecting even if a support person's name is known.
    return { session_id, state: channel.isOnline ? onlineState : "connecting", helper_name, expires_at };
  }

  async open(host: Actor, minutes: number): Promise<AssistView> {
    if (!assistCloudBase(this.server.env)) throw new ApiError("conflict", "演示环境里没有远程协助");
    const link = this.linkOf(host);
    if (!link) throw new ApiError("conflict", NOT_LINKED, { details: { reason: "not_linked" } });
    // No await may come between this check and setting the flag, or two calls could both get
    // through.
    if (this.live() || this.isOpening) throw new ApiError("conflict", "已经有一个远程协助在进行，先结束它");
    this.isOpening = true;
    try {
      const { signal } = this.stopping;
      const response = await askCloud(link, SESSIONS_PATH, { json: { minutes }, signal }, NOT_OPENED);
      const { data } = await cloudAnswerOf(response, Issued, NOT_OPENED);
      // The server may have stopped just after the answer came. The stop handler found no session
      // then, so one begun now would miss its end.
      signal.throwIfAborted();
      this.current = this.begin(data.session_id, host, link.base, minutes * MINUTE_MS);
      this.note(this.current, "session.opened", host.person_id, "user");
    } finally {
      this.isOpening = false;
    }
    return this.view(host);
  }

  async end(actor: Actor): Promise<AssistView> {
    const session = this.sessionIn(actor.workspace_id);
    if (session) await this.finish(session, "user");
    return this.view(actor);
  }

  async reportReplay(actor: Actor, replay_session_id: string): Promise<AssistView> {
    const session = this.sessionIn(actor.workspace_id);
    // A repeat of the last id, or a workspace that has no cloud link now, changes nothing.
    if (session && session.replayId !== replay_session_id && this.linkOf(actor)) {
      // Set before the await, so that a second call with the same id during the wait stops at the
      // check above.
      session.replayId = replay_session_id;
      this.note(session, "session.replay", replay_session_id, "user");
      await this.tellCloud(session, "/replay", { json: { replay_session_id } });
    }
    return this.view(actor);
  }

  audit({ workspace_id }: Actor, limit: number): AssistAuditEntry[] {
    // Filtering comes before the cut, so the limit counts this workspace's entries alone, and the
    // newest are kept.
    return this.log
      .list()
      .filter((entry) => entry.workspace_id === workspace_id)
      .slice(0, limit);
  }

  private begin(session_id: string, host: Actor, cloudBase: string, lifetimeMs: number): Session {
    const { server } = this;
    // The credential carries the host's person and workspace and gets the session's lifetime, so
    // it has its own limit besides the timer.
    const { token } = server.identity.issue("session", host.person_id, host.workspace_id, lifetimeMs);
    // Some callbacks below name this constant, so they may run only once the whole literal is
    // built.
    const session: Session = {
      session_id,
      host,
      localToken: token,
      expires_at: new Date(Date.parse(server.clock.now()) + lifetimeMs).toISOString(),
      expiry: setTimeout(() => void this.finish(session, "expired"), lifetimeMs).unref(),
      channel: new Channel({
        url: assistConnectUrl(cloudBase, session_id),
        // Looked up at each call instead of being fixed at opening, so the channel gets the link's
        // present token.
        token: () => this.linkOf(host)?.token,
        localUrl: () => server.localUrl(),
        admit: (visit) => this.admit(session, visit),
        onSessionFrame: (frame) => this.hear(session, frame),
        report: (error) => server.report("remote assist", error),
      }),
    };
    return session;
  }

  private async admit(session: Session, visit: Visit): Promise<Admission> {
    // Awaited before attendance is checked: the session may end or the support person leave during
    // the wait, and the check must see the state after it.
    const declarations = await this.server.routeDeclarations();
    // Nothing is served while the person's view says that nobody is there.
    const isAttended = this.live() === session && session.helper_name !== undefined;
    const reason = isAttended ? reasonAgainst(visit, declarations) : "no_helper";
    // The query is left out: "GET /v1/a?b=c" is logged as "GET /v1/a". Redaction comes before the
    // cut to 300 characters, since half a secret might no longer match its pattern.
    const request = redactText(`${visit.method} ${visit.path.split("?", 1)[0]}`).slice(0, 300);
    // Logged before the answer is given, refused visits included.
    this.note(session, reason === undefined ? "request.forwarded" : "request.refused", request, "helper");
    if (reason === undefined) return termsFor(visit, session.localToken);
    return refusal("forbidden", "这件事要用户本人来做，远程协助不行", { reason });
  }

  private hear(session: Session, frame: SessionFrame): void {
    if (frame.type === "ended") return void this.finish(session, "cloud");
    if (frame.name === session.helper_name) return;
    // A frame without a name means that the support person left. If one name directly replaces
    // another, only a join is logged.
    this.note(session, frame.name === undefined ? "helper.left" : "helper.joined", frame.name ?? "", "helper");
    session.helper_name = frame.name;
  }

  /** The session is over before the first `await`. Never rejects. */
  private async finish(session: Session, reason: EndReason): Promise<void> {
    // Several causes may end the same session, and only the first gets past this line. Comparing
    // the object also keeps a late callback of an old session from ending a newer one.
    if (this.current !== session) return;
    this.current = undefined;
    clearTimeout(session.expiry);
    session.channel.close();
    try {
      this.server.identity.revoke(session.localToken);
    } catch (error) {
      // A failed revocation is reported and the rest still runs, so the end is recorded and the
      // cloud is told.
      this.server.report("revoking the credential of a remote assist", error);
    }
    this.lastEnded.set(session.host.workspace_id, { at: this.server.clock.now(), reason });
    this.note(session, "session.ended", reason, reason === "user" ? "user" : "system");
    // If the cloud ended the session, it needs no notice.
    if (reason !== "cloud") await this.tellCloud(session, "", { method: "DELETE" });
  }

  /** By the clock: the timer stands still while the computer sleeps. */
  private live(): Session | undefined {
    // Both times are compared as text, which follows time only while the clock gives the same UTC
    // ISO form as toISOString.
    if (this.current && this.current.expires_at <= this.server.clock.now()) void this.finish(this.current, "expired");
    // finish clears current before its first await, so a session that has just expired gives
    // undefined here.
    return this.current;
  }

  private sessionIn(workspace_id: string): Session | undefined {
    const session = this.live();
    return session?.host.workspace_id === workspace_id ? session : undefined;
  }

  private linkOf({ workspace_id }: Actor): CloudLink | undefined {
    const base = assistCloudBase(this.server.env);
    const token = cloudLinkIn(this.server, workspace_id)?.token;
    return base && token ? { base, token } : undefined;
  }

  private async tellCloud({ session_id, host }: Session, below: string, call: CloudCall): Promise<void> {
    const link = this.linkOf(host);
    if (!link) return;
    // With "/replay" below, the path is that of the session's replay; with "" it is the session
    // itself, which finish deletes.
    const path = `${SESSIONS_PATH}/${encodeURIComponent(session_id)}${below}`;
    // The session stands or falls here, whatever the cloud hears of it.
    await askCloud(link, path, { ...call, timeoutMs: NOTICE_TIMEOUT_MS }, "").catch(() => undefined);
  }

  private note({ session_id, host }: Session, type: string, detail: string, actor: AssistAuditEntry["actor"]): void {
    this.log.push({ at: this.server.clock.now(), session_id, workspace_id: host.workspace_id, type, detail, actor });
  }
}
