import type { CredentialKey } from "@quorvane-ai/kiv-credentials";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { type Context, Service } from "@quorvane-ai/trellon";
import { AuthorizationDeclinedError, AuthorizationError } from "./authorization-errors.ts";
import type { AuthorizationDialogue, AuthorizationFlow, AuthorizationSettlement } from "./authorization-flow.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    authorization: AuthorizationService;
  }
  interface Events {
    /** An attempt has ended, and the next one for its key may begin. */
    "authorization/settled"(key: CredentialKey, settlement: AuthorizationSettlement): unknown;
  }
}

export interface AuthorizeOptions extends AuthorizationDialogue {
  /** The id of a method. Without one, the flow's first. */
  readonly method?: string;
}

/** Gets credentials that need a person: one flow for each credential, and one attempt at a time. */
export class AuthorizationService extends Service {
  private readonly flows = new Map<CredentialKey, AuthorizationFlow>();
  private readonly attempts = new Map<CredentialKey, AbortController>();
  private readonly deferred = new Set<() => void>();

  constructor(ctx: Context) {
    super(ctx, "authorization");
  }

  /** Adds a flow for as long as the calling plugin lives. Taking it back cancels its attempt. */
  registerFlow(flow: AuthorizationFlow): () => void {
    const { key } = flow;
    const dispose = this.ctx.effect(() => {
      if (this.flows.has(key)) {
        throw new AuthorizationError(`an authorization flow for "${key}" is already registered`, "DUPLICATE_FLOW");
      }
      this.flows.set(key, flow);
      return () => {
        this.flows.delete(key);
        this.cancel(key);
      };
    }, "authorization.registerFlow()");
    return () => void dispose();
  }

  /** For flows that are costly to know: `register` runs once, when somebody first looks for a flow. */
  deferFlows(register: () => void): void {
    this.ctx.effect(() => {
      this.deferred.add(register);
      return () => this.deferred.delete(register);
    }, "authorization.deferFlows()");
  }

  list(): AuthorizationFlow[] {
    this.registerDeferred();
    return [...this.flows.values()];
  }

  /** Runs the flow of a credential. However it ends, that is the answer; only what can't begin fails. */
  async authorize(key: CredentialKey, { method, notify, prompt }: AuthorizeOptions): Promise<AuthorizationSettlement> {
    this.registerDeferred();
    const flow = this.flows.get(key);
    if (!flow) throw new AuthorizationError(`there is no authorization flow for "${key}"`, "UNKNOWN_FLOW");
    const chosen = method ?? flow.methods[0].id;
    if (!flow.methods.some(({ id }) => id === chosen)) {
      throw new AuthorizationError(`the authorization flow for "${key}" has no method "${chosen}"`, "UNKNOWN_METHOD");
    }
    if (this.attempts.has(key)) {
      throw new AuthorizationError(`an authorization for "${key}" is already running`, "ATTEMPT_RUNNING");
    }
    const attempt = new AbortController();
    this.attempts.set(key, attempt);
    const { signal } = attempt;
    const run = Promise.try(() => flow.run({ method: chosen, signal, notify, prompt }));
    const settlement = await settlementOf(run, signal);
    this.attempts.delete(key);
    this.settle(key, settlement);
    return settlement;
  }

  /** Ends the running attempt of a credential, if there is one. */
  cancel(key: CredentialKey): void {
    this.attempts.get(key)?.abort();
  }

  /** Emits the outcome of an attempt. */
  settle(key: CredentialKey, settlement: AuthorizationSettlement): void {
    const { events, logger } = this.ctx;
    for (const listener of events.dispatch("emit", ["authorization/settled", key, settlement])) {
      Promise.try(() => listener(key, settlement)).catch((error: unknown) => {
        logger.warn("authorization: a listener of the settlement of %s failed:", key, error);
      });
    }
  }

  private registerDeferred(): void {
    for (const register of this.deferred) {
      this.deferred.delete(register);
      try {
        register();
      } catch (error) {
        // The fault is the deferring plugin's. Whoever is looking gets the flows of the others.
        this.ctx.logger.warn("authorization: deferred flows can't be registered:", error);
      }
    }
  }
}

async function settlementOf(run: Promise<unknown>, signal: AbortSignal): Promise<AuthorizationSettlement> {
  try {
    await waitFor(run, signal);
    return { kind: "authorized" };
  } catch (error) {
    if (signal.aborted) return { kind: "cancelled" };
    if (error instanceof AuthorizationDeclinedError) return { kind: "declined" };
    return { kind: "failed", error: error instanceof Error ? error : new Error(String(error)) };
  }
}
