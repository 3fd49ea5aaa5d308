/*
 * Sends one HTTP request to the runtime and gives back its parsed JSON or throws. request picks
 * the bearer token, runs the call under a deadline and sorts what goes wrong into an error status,
 * a deadline that ran out, and a missing answer. ask goes through request with the admin token and
 * also insists on data.
 */
import { deadline } from "@quorvane-ai/kiv-util-timeout";
import { noAnswerCode } from "../client/action-client.ts";
import { type Query, urlWith } from "../client/request-spec.ts";
import { ConnectAdapterError } from "../port/connect-error.ts";
import { failureOf, mapRuntimeError, toAdapterError } from "./map-error.ts";

export type RuntimeRequest = { query?: Query; body?: unknown; timeoutMs?: number } & (
  | { auth: "admin" }
  | { auth: "runtime"; runtimeToken: string }
);

export interface RuntimeHttpOptions {
  baseUrl: () => string;
  fetchImpl: typeof fetch;
  /** Asked for every request. */
  adminToken: () => string | undefined;
  timeoutMs: number;
}

/** The requests to the runtime's administration and its catalogue. Every failure is a `ConnectAdapterError`. */
export class RuntimeHttp {
  private readonly options: RuntimeHttpOptions;

  constructor(options: RuntimeHttpOptions) {
    this.options = options;
  }

  async request<Data>(method: string, path: string, request: RuntimeRequest): Promise<{ data?: Data }> {
    const { fetchImpl, baseUrl, timeoutMs } = this.options;
    const { query, body } = request;
    using limit = deadline(undefined, request.timeoutMs ?? timeoutMs, "CONNECTOR_TIMEOUT");
    const { signal } = limit;
    const headers = {
      accept: "application/json",
      authorization: `Bearer ${this.tokenOf(request)}`,
      ...(body !== undefined && { "content-type": "application/json" }),
    };
    try {
      const init = { method, headers, body: JSON.stringify(body), signal, redirect: "error" } as const;
      const answer = await fetchImpl(urlWith(baseUrl(), path, query), init);
      // The body is read inside the try, so the deadline covers it as well as the headers. Text
      // that isn't JSON gives undefined: a success then becomes an empty object, and a failure is
      // mapped from its status.
      const json = parsed(await answer.text());
      if (answer.ok) return (json ?? {}) as { data?: Data };
      throw mapRuntimeError(failureOf(answer.status, json));
    } catch (error) {
      // The throw above lands in this catch too. Without this line a mapped failure would be
      // mapped again, as a missing answer.
      if (error instanceof ConnectAdapterError) throw error;
      // Has to come before the last mapping, which would report a deadline that ran out as a
      // runtime that gave no answer.
      if (signal.aborted) throw toAdapterError(signal.reason);
      throw mapRuntimeError({ status: 0, errorCode: noAnswerCode(error) });
    }
  }

  /** An administrative request whose answer has to hold something. */
  async ask<Data>(method: string, path: string, body?: unknown, timeoutMs = this.options.timeoutMs): Promise<Data> {
    const { data } = await this.request<Data>(method, path, { auth: "admin", body, timeoutMs });
    // Only undefined counts as empty; null passes.
    if (data === undefined) throw new ConnectAdapterError("provider_error", "连接器的回答是空的");
    return data;
  }

  private tokenOf(request: RuntimeRequest): string {
    return request.auth === "runtime" ? request.runtimeToken : (this.options.adminToken() ?? "");
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
