import { deadline } from "@quorvane-ai/kiv-util-timeout";
import { sleep } from "@quorvane-ai/kiv-util-values";
import { ConnectorError, isRetryable, NO_ANSWER, NOT_REACHED, toConnectorError } from "./connector-error.ts";
import { type Envelope, parseBody } from "./envelope.ts";
import { buildOpenSpec, type CallOptions, type ClientConfig, type RequestSpec } from "./request-spec.ts";

export interface ActionCall extends CallOptions {
  connectionName?: string | undefined;
  /** Makes it a write. */
  idempotencyKey?: string | undefined;
}

type Sleep = (ms: number, signal?: AbortSignal) => Promise<void>;

const FIRST_PAUSE_MS = 250;

/** Runs actions of the runtime under one runtime token. It fails with a `ConnectorError`, or the reason of an abort. */
export class RuntimeActionClient {
  private readonly config: ClientConfig;
  private readonly fetchImpl: typeof fetch;

  constructor(config: ClientConfig, fetchImpl: typeof fetch) {
    this.config = config;
    this.fetchImpl = fetchImpl;
  }

  async execute(actionId: string, input: unknown, call: ActionCall = {}): Promise<unknown> {
    return (await this.executeRaw(actionId, input, call)).data;
  }

  /** The whole envelope. */
  async executeRaw(actionId: string, input: unknown, call: ActionCall = {}): Promise<Envelope> {
    const { connectionName, idempotencyKey, ...options } = call;
    const path = `/v1/actions/${encodeURIComponent(actionId)}/execute`;
    const init = { body: { input }, connectionName, idempotencyKey, options, actionId };
    const spec = buildOpenSpec(this.config, "POST", path, init);
    // A write that got no answer may have happened. Asking again is for whoever can read back whether it did.
    const attempts = idempotencyKey === undefined ? spec.retries + 1 : 1;
    for (let attempt = 1; ; attempt += 1) {
      try {
        return (await this.send(spec)) ?? { success: true, data: null };
      } catch (error) {
        if (attempt >= attempts || !isRetryable(error)) throw error;
      }
      await sleepOrAbort(FIRST_PAUSE_MS * 2 ** (attempt - 1), sleep, spec.signal);
      spec.signal?.throwIfAborted();
    }
  }

  private async send(spec: RequestSpec): Promise<Envelope | undefined> {
    const { method, url, headers, body, timeoutMs, actionId } = spec;
    using limit = deadline(spec.signal, timeoutMs, "CONNECTOR_TIMEOUT");
    const { signal } = limit;
    let answer: Response;
    let envelope: Envelope | undefined;
    try {
      const init = { method, headers, body: JSON.stringify(body), signal, redirect: "error" } as const;
      answer = await this.fetchImpl(url, init);
      envelope = await parseBody(answer);
    } catch (cause) {
      signal.throwIfAborted();
      throw new ConnectorError("没有回音", { code: noAnswerCode(cause), status: 0, actionId }, { cause });
    }
    if (answer.ok && envelope?.success !== false) return envelope;
    throw toConnectorError(envelope, answer.status, actionId);
  }
}

/** A refused connection carried nothing, so that not even a write can have happened. */
export function noAnswerCode(thrown: unknown): string {
  const cause = thrown instanceof Error ? thrown.cause : undefined;
  const isRefused = cause instanceof Error && "code" in cause && cause.code === "ECONNREFUSED";
  return isRefused ? NOT_REACHED : NO_ANSWER;
}

/** Ends early, and without a failure, when the signal fires. */
export async function sleepOrAbort(ms: number, pause: Sleep, signal?: AbortSignal): Promise<void> {
  if (!signal) return pause(ms);
  if (signal.aborted) return;
  const { promise: aborted, resolve } = Promise.withResolvers<void>();
  const wake = (): void => resolve();
  signal.addEventListener("abort", wake, { once: true });
  try {
    await Promise.race([pause(ms, signal).catch(wake), aborted]);
  } finally {
    signal.removeEventListener("abort", wake);
  }
}
