/*
 * Runs a keyed request once and answers its repeats from the store. A request first waits until no
 * other with the same scope and key is running, then takes that place, looks for a stored answer,
 * and either replays it or runs the handler and stores the result. The map of running requests
 * lives in this process's memory, so the waiting works only among requests handled by the same
 * instance.
 */
import { createHash } from "node:crypto";
import { ApiError } from "../gateway/api-error.ts";
import type { GatewayDeps } from "../gateway/gateway-deps.ts";
import { bodyBytes } from "../gateway/request-body.ts";
import type { RouteContext } from "../gateway/route.ts";
import { addressOf, type IdempotencyRecord, type IdempotencyStore } from "./idempotency-store.ts";

interface KeyedRequest {
  scope: string;
  key: string;
  fingerprint: string;
}

type Respond = () => Promise<Response>;

/** Gives a request that is repeated under its `Idempotency-Key` the first answer, in place of running it again. */
export class IdempotentRequests {
  private readonly store: IdempotencyStore;
  private readonly deps: Pick<GatewayDeps, "clock" | "report">;
  /** By scope and key. Each resolves when its request has ended, however that went. */
  private readonly running = new Map<string, Promise<void>>();

  constructor(store: IdempotencyStore, deps: Pick<GatewayDeps, "clock" | "report">) {
    this.store = store;
    this.deps = deps;
  }

  async answerOnce(context: RouteContext, respond: Respond): Promise<Response> {
    const { principal } = context.get("rctx");
    const key = context.req.header("Idempotency-Key")?.trim();
    // Without a principal there is no scope to keep the key in, so such a request simply runs.
    if (!principal || !key) return respond();
    // Two people may use the same key, and so may one person in two workspaces, without meeting
    // each other's answers.
    const scope = `${principal.workspace_id}|${principal.person_id}`;
    // The fingerprint is awaited before the wait below. An `await` between the end of that loop
    // and `running.set` would let two requests in at once.
    const request = { scope, key, fingerprint: await fingerprintOf(context) };
    const address = addressOf(scope, key);
    // A loop, since several requests may wait for the same one. The first to wake takes the place,
    // and the others find the new entry and wait again.
    while (this.running.has(address)) await this.running.get(address);
    const ended = Promise.withResolvers<void>();
    this.running.set(address, ended.promise);
    try {
      const first = this.store.get(scope, key, this.nowMs());
      // The `await` keeps the place taken until the answer is stored. Without it, `finally` would
      // run while the handler is still working.
      return first ? replay(first, request) : await this.remember(request, await respond());
    } finally {
      // Reached after a failure too, so a handler that throws doesn't leave the waiting requests
      // hanging. The next one finds no stored answer and runs.
      this.running.delete(address);
      ended.resolve();
    }
  }

  private async remember({ scope, key, fingerprint }: KeyedRequest, response: Response): Promise<Response> {
    const { status, headers } = response;
    const content_type = headers.get("Content-Type") ?? "application/json";
    // A 5xx answer isn't kept, so a retry does the work again. A 4xx answer is kept and replayed
    // like a success.
    if (status >= 500 || !isWholeText(response)) return response;
    const body = await response.text();
    try {
      this.store.put(scope, key, { fingerprint, status, body, content_type, stored_at: this.nowMs() });
    } catch (error) {
      // The work is done. A failure in place of its answer would make the client have it done again.
      this.deps.report("storing the answer to an idempotent request", error);
    }
    // Reading the text has used up the original body, so a new response is built. An empty body
    // becomes null because statuses such as 204 don't allow even an empty string.
    return new Response(body || null, { status, headers });
  }

  private nowMs(): number {
    return Date.parse(this.deps.clock.now());
  }
}

async function fingerprintOf(context: RouteContext): Promise<string> {
  const { method, path } = context.req;
  const bytes = new Uint8Array(await bodyBytes(context));
  // The JSON array marks where the path ends, so path and body can't run into each other in the
  // hash.
  return createHash("sha256")
    .update(JSON.stringify([method, path]))
    .update(bytes)
    .digest("hex");
}

/**
 * The same key with another method, path or body is a conflict, not a repeat. Of the first
 * answer's headers only the content type was stored, so a replay carries no others.
 */
function replay({ fingerprint, status, body, content_type }: IdempotencyRecord, request: KeyedRequest): Response {
  if (fingerprint !== request.fingerprint) {
    throw new ApiError("idempotency_conflict", "同一 Idempotency-Key 用于了不同的请求");
  }
  return new Response(body || null, { status, headers: { "Content-Type": content_type, "Idempotent-Replay": "true" } });
}

/** A stream may never end, and a download wouldn't survive being kept as text. */
function isWholeText(response: Response): boolean {
  // An answer without a type qualifies only if it has no body, as with a 204. Parameters may
  // follow the type, as in "application/json; charset=utf-8".
  const type = response.headers.get("Content-Type");
  if (type === null) return response.body === null;
  return /^(?:application\/json|text\/plain)\b/i.test(type) && !response.headers.has("Transfer-Encoding");
}
