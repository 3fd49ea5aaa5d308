import { createPublicConnector, HostRefusedError } from "@plenvaro/core";
import { buildConnector, EnvHttpProxyAgent, fetch, type RequestInit, type Response } from "undici";
import { RuntimeError } from "./runtime-error.ts";
import type { Settings } from "./settings.ts";

export interface ProviderRequest extends Omit<RequestInit, "dispatcher" | "redirect" | "signal"> {
  /** It changes something at the provider: without an answer, nobody knows whether it did. */
  writes: boolean;
}

const DEADLINE_MS = 60_000;

/** The way to the providers. It leads to public addresses only, through the machine's proxy where there is one. */
export class ProviderNetwork {
  private readonly origins: ReadonlyMap<string, string>;
  private readonly reading: EnvHttpProxyAgent;
  private readonly writing: EnvHttpProxyAgent;

  constructor({ trustedHosts, origins }: Pick<Settings, "trustedHosts" | "origins">) {
    this.origins = origins;
    const toPublic = createPublicConnector();
    const toAnywhere = buildConnector({});
    const chosen = new Set([...origins.values()].map((origin) => new URL(origin).host));
    const connect: buildConnector.connector = (target, callback) => {
      const isTrusted = trustedHosts.has(target.hostname) || chosen.has(target.host ?? "");
      return (isTrusted ? toAnywhere : toPublic)(target, callback);
    };
    this.reading = new EnvHttpProxyAgent({ connect });
    // A kept connection can be closed by the peer just as a request goes out, which looks like an answer that was lost.
    this.writing = new EnvHttpProxyAgent({ connect, pipelining: 0 });
  }

  /** Where a provider's address really is. */
  addressOf(url: string): URL {
    const { origin, pathname, search } = new URL(url);
    return new URL(pathname + search, this.origins.get(origin) ?? origin);
  }

  /** An answer with a redirect is given as it is: the request carries a credential. */
  async send(url: string, { writes, ...request }: ProviderRequest): Promise<Response> {
    const dispatcher = writes ? this.writing : this.reading;
    const signal = AbortSignal.timeout(DEADLINE_MS);
    try {
      return await fetch(this.addressOf(url), { ...request, dispatcher, redirect: "manual", signal });
    } catch (error) {
      throw noAnswer(error, writes);
    }
  }

  /** Nothing when the host answers, whatever it says; else why not. */
  async reach(url: string, patienceMs: number): Promise<string | undefined> {
    const signal = AbortSignal.timeout(patienceMs);
    try {
      const answer = await fetch(this.addressOf(url), { dispatcher: this.reading, redirect: "manual", signal });
      await answer.body?.cancel();
      return undefined;
    } catch (error) {
      const cause = rootOf(error) as NodeJS.ErrnoException;
      return cause.name === "TimeoutError" ? "ETIMEDOUT" : (cause.code ?? "failed");
    }
  }

  async close(): Promise<void> {
    await Promise.all([this.reading.destroy(), this.writing.destroy()]);
  }
}

/** An answer that broke off is none. */
export function noAnswer(thrown: unknown, writes: boolean): RuntimeError {
  const cause = rootOf(thrown);
  const options = { cause: thrown };
  if (cause instanceof HostRefusedError && cause.code === "blocked_host") {
    return new RuntimeError("egress_blocked", cause.message, undefined, options);
  }
  if (writes && !isBeforeSending(cause)) {
    return new RuntimeError("outcome_unknown", "对方没有回应，不知道这次操作有没有生效。", undefined, options);
  }
  const code = (cause as NodeJS.ErrnoException | undefined)?.code ?? "timeout";
  return new RuntimeError("provider_unreachable", `连不上对方的服务（${code}）。`, { code }, options);
}

function rootOf(error: unknown): unknown {
  const cause = error instanceof AggregateError ? error.errors[0] : (error as Error | undefined)?.cause;
  return cause === undefined ? error : rootOf(cause);
}

function isBeforeSending(cause: unknown): boolean {
  if (cause instanceof HostRefusedError) return true;
  const { code, syscall } = (cause ?? {}) as NodeJS.ErrnoException;
  return syscall === "connect" || syscall === "getaddrinfo" || code === "UND_ERR_CONNECT_TIMEOUT";
}
