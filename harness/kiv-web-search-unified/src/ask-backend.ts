/*
 * Runs one backend from key lookup to result under a time limit of its own, and reports the
 * outcome to the health record that the breaker settings apply to. Whatever fails is rethrown as a
 * WebError that can be shown to the user.
 */
import { deadline, timeoutOf } from "@quorvane-ai/kiv-util-timeout";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { WebError, type WebSearchRequest, type WebSearchResult } from "@quorvane-ai/kiv-web";
import { loggingHooks } from "./backend-log.ts";
import { backendFailure } from "./backends/backend.ts";
import type { UnifiedSearchConfig } from "./config.ts";
import { type ConfiguredBackend, resolveKey } from "./configured-backend.ts";
import type { Filters } from "./filters.ts";
import { recordHealth, sanitizeError } from "./health.ts";
import type { UnifiedSearchHost } from "./plugin.ts";

const BACKEND_TIMEOUT = "WEB_BACKEND_TIMEOUT";

interface Setting {
  readonly host: UnifiedSearchHost;
  readonly config: UnifiedSearchConfig;
  readonly filters: Filters;
}

/** One backend's part of a search, under its own time limit. How it ends goes into the backend's health. */
export async function askBackend(
  backend: ConfiguredBackend,
  request: WebSearchRequest,
  { host, config, filters }: Setting,
  signal: AbortSignal,
): Promise<WebSearchResult> {
  const { id, endpoint, model } = backend;
  const startedAt = Date.now();
  // A function, so that the clock is read when the search ends and not here.
  const ending = (): { at: number; ms: number } => ({ at: Date.now(), ms: Date.now() - startedAt });
  // The limit follows the caller's signal too, and is released on return and on throw.
  using limit = deadline(signal, config.backendTimeoutMs, BACKEND_TIMEOUT);
  try {
    // Waiting for the key counts against the limit, so a stalled credential store can't hold up
    // the search.
    const apiKey = await waitFor(resolveKey(host, backend), limit.signal);
    const hooks = loggingHooks(id, host.logger, apiKey);
    const result = await backend.search(request, limit.signal, { endpoint, apiKey, model, filters }, hooks);
    recordHealth(id, { ok: true, ...ending() }, config.breaker);
    return result;
  } catch (error) {
    // Asked first, because a timeout also aborts the limit's signal and backendFailure would call
    // it a plain abort.
    const timeout = timeoutOf(limit.signal, BACKEND_TIMEOUT);
    const failure = timeout
      ? new WebError(`${id} search ${timeout.message}`, "WEB_ABORTED")
      : backendFailure(id, error, limit.signal);
    // That the caller has left says nothing about the backend.
    if (!signal.aborted) recordHealth(id, { ok: false, ...ending(), error: sanitizeError(failure) }, config.breaker);
    throw failure;
  }
}
