import { createPublicConnector, HostRefusedError } from "@plenvaro/core/addresses";
import { buildConnector, type Dispatcher, EnvHttpProxyAgent, request } from "undici";
import { RuntimeError } from "./runtime-error.ts";
import type { Settings } from "./settings.ts";

export interface ProviderRequest {
  method: Dispatcher.HttpMethod;
  headers: Readonly<Record<string, string>>;
  body?: string | Uint8Array;
  /** It changes something at the provider: without an answer, nobody knows whether it did. */
  writes: boolean;
}

export interface ProviderAnswer {
  status: number;
  type: string;
  text: string;
}

const DEADLINE_MS = 60_000;
const LARGEST_ANSWER = 100 * 1024 * 1024;
const USER_AGENT = "plenvaro-connector";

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
  async send(url: string, { writes, headers, ...asked }: ProviderRequest): Promise<ProviderAnswer> {
    const dispatcher = writes ? this.writing : this.reading;
    const signal = AbortSignal.timeout(DEADLINE_MS);
    try {
      const options = { ...asked, headers: { "user-agent": USER_AGENT, ...headers }, dispatcher, signal };
      const answer = await request(this.addressOf(url), options);
      const type = String(answer.headers["content-type"] ?? "");
      return { status: answer.statusCode, type, text: await textOf(answer.body) };
    } catch (error) {
      throw noAnswer(error, writes);
    }
  }

  /** Nothing when the host answers, whatever it says; else why not. */
  async reach(url: string, patienceMs: number): Promise<string | undefined> {
    const signal = AbortSignal.timeout(patienceMs);
    try {
      const { body } = await request(this.addressOf(url), { dispatcher: this.reading, signal });
      await body.dump();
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

async function textOf(body: AsyncIterable<Uint8Array>): Promise<string> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > LARGEST_ANSWER) throw new Error("the answer is too large");
  }
  return Buffer.concat(chunks).toString();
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

const SENT_NOTHING: ReadonlySet<string> = new Set(["UND_ERR_CONNECT_TIMEOUT", "UND_ERR_INVALID_ARG"]);

function isBeforeSending(cause: unknown): boolean {
  if (cause instanceof HostRefusedError) return true;
  const { code, syscall } = (cause ?? {}) as NodeJS.ErrnoException;
  return syscall === "connect" || syscall === "getaddrinfo" || SENT_NOTHING.has(code ?? "");
}
