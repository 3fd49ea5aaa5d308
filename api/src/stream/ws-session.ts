/*
 * Turns one client's messages and the regular polls of the event log into frames on a connection.
 * `subscribe` stores an assignment, prefixes and a cursor; each `poll` checks the credential
 * again, reads one batch from the cursor and moves it on. Both entry points run inside
 * `closingOnFailure`, so the first failure sends a notice, closes the connection and silences the
 * session for good.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { z } from "zod";
import { readVisibleEvents, type VisibilityDeps } from "../events/visible-events.ts";
import { ApiError, normalizeError, type ApiErrorCode } from "../gateway/api-error.ts";
import { requirePrincipal } from "../gateway/authentication.ts";
import type { GatewayDeps } from "../gateway/gateway-deps.ts";
import { parseJson } from "../gateway/request-body.ts";
import { heldAssignment } from "../gateway/request-context.ts";
import { FrameCap } from "./frame-cap.ts";
import {
  streamOptionsOf,
  summaryFrameOf,
  WS_DEFAULT_PREFIXES,
  type ControlFrame,
  type SummaryFrame,
} from "./protocol.ts";

export type SessionDeps = VisibilityDeps & Pick<GatewayDeps, "identity" | "clock" | "report" | "options">;

export interface Connection {
  /** Checked again at every poll: a socket must not outlive its credential. */
  token: string;
  send(text: string): void;
  close(code: number, reason: string): void;
}

interface Subscription {
  assignment_id: string;
  prefixes: readonly string[];
  /** The last event that was read, whether it was sent or not. */
  cursor: string | undefined;
}

const subscribeMessage = z.object({
  assignment_id: z.string().min(1),
  since: z.string().nullish(),
  types: z.array(z.string()).max(100).nullish(),
});

/**
 * Codes in the range that WebSocket leaves to applications. An error missing here closes with 1011
 * and is also reported.
 */
const CLOSE_CODES: Partial<Record<ApiErrorCode, number>> = {
  invalid_input: 4400,
  unauthenticated: 4401,
  forbidden: 4403,
};
const CLOSE_INTERNAL_ERROR = 1011;

/** One connection to the event stream. Whoever owns the socket hands it the messages, and lets it poll. */
export class WsSession {
  private readonly deps: SessionDeps;
  private readonly connection: Connection;
  private readonly batch: number;
  private readonly cap: FrameCap;
  private subscription: Subscription | undefined;
  private hasFailed = false;

  constructor(deps: SessionDeps, connection: Connection) {
    const { batch, maxFramesPerSecond } = streamOptionsOf(deps.options);
    this.deps = deps;
    this.connection = connection;
    this.batch = batch;
    this.cap = new FrameCap(maxFramesPerSecond, deps.clock, (count) =>
      this.send({ type: "CONTROL", name: "dropped", count, hint: "refetch" }),
    );
  }

  handle(text: string): void {
    this.closingOnFailure(() => {
      const message = parseJson(text, "消息");
      if (!isRecord(message)) throw new ApiError("invalid_input", "消息必须是对象");
      const { op } = message;
      if (op === "ping") return this.send({ type: "CONTROL", name: "pong" });
      if (op === "subscribe") return this.subscribe(message);
      throw new ApiError("invalid_input", `不认识的 op：${typeof op === "string" ? op : JSON.stringify(op)}`);
    });
  }

  poll(): void {
    this.closingOnFailure(() => {
      const { deps, subscription } = this;
      // Comes before the look at the subscription, so that a connection which never subscribed
      // ends with its token too.
      const principal = requirePrincipal(deps.identity, this.connection.token);
      if (!subscription) return;
      const { assignment_id, prefixes, cursor } = subscription;
      // Looked up at every poll, so a revoked assignment ends the stream before another event is
      // read for it.
      const assignment = heldAssignment(deps.roles, principal, assignment_id);
      // Before the read, so that the count goes out even when no new event follows, and ahead of
      // the frames of the new window.
      this.cap.flushDropped();
      const { events, scanned } = readVisibleEvents(deps, principal, assignment, { cursor, limit: this.batch });
      for (const event of events) {
        const isWanted = prefixes.some((prefix) => event.type.startsWith(prefix));
        // The order matters: `allow` takes a slot or counts a drop, and an event nobody asked for
        // must do neither.
        if (isWanted && this.cap.allow()) this.send(summaryFrameOf(event));
      }
      // Taken from what was scanned, not from what was sent. A batch with nothing visible would
      // otherwise be read again at every poll. When nothing was scanned the cursor stays.
      subscription.cursor = scanned.at(-1)?.id ?? cursor;
    });
  }

  /** Takes the place of an earlier subscription. */
  private subscribe(message: unknown): void {
    const request = subscribeMessage.safeParse(message).data;
    if (!request) throw new ApiError("invalid_input", "subscribe 要带 assignment_id；since 是文本，types 是文本列表");
    const { assignment_id, since, types } = request;
    const principal = requirePrincipal(this.deps.identity, this.connection.token);
    // Called for its check alone: it throws when the caller doesn't hold the assignment, and an
    // earlier subscription is then not replaced.
    heldAssignment(this.deps.roles, principal, assignment_id);
    // An empty `since` counts as none, and the stream begins at the end of the log.
    const cursor = since || this.deps.eventLog.lastId(principal.workspace_id);
    // Only a missing or null `types` brings the defaults. An empty list matches nothing, while
    // `[""]` matches every event, as any text starts with the empty one.
    this.subscription = { assignment_id, prefixes: types ?? WS_DEFAULT_PREFIXES, cursor };
  }

  private closingOnFailure(step: () => void): void {
    if (this.hasFailed) return;
    try {
      step();
    } catch (thrown) {
      // Set before anything is sent, because the owner may go on polling until the socket has
      // really closed.
      this.hasFailed = true;
      const { code, message } = normalizeError(thrown);
      const closeCode = CLOSE_CODES[code];
      if (closeCode === undefined) this.deps.report("event stream", thrown);
      // The notice has to precede the close, after which the client would no longer get it.
      this.send({ type: "CONTROL", name: "error", code, message });
      this.connection.close(closeCode ?? CLOSE_INTERNAL_ERROR, code);
    }
  }

  private send(frame: SummaryFrame | ControlFrame): void {
    this.connection.send(JSON.stringify(frame));
  }
}
