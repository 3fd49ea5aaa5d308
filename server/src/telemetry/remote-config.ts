import { HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import type { Clock } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";

/** What the host lets the workstation's analytics client do. */
export interface RemoteConfig {
  /** The project's key, which is public. Without one nothing is sent. */
  key: string | null;
  replay: boolean;
  ga4: boolean;
}

const KEY_SHAPE = /^[\w-]{16,128}$/;
const CONFIG_TTL_MS = HOUR_MS;
const CONFIG_RETRY_MS = 5 * MINUTE_MS;
export const HOST_TIMEOUT_MS = 5_000;

/** Fetches on demand, and never fails: what it can't renew it gives stale, or not at all. */
export function createConfigReader(host: string, clock: Clock): () => Promise<RemoteConfig | undefined> {
  const now = () => Date.parse(clock.now());
  let cached: { config: RemoteConfig; at: number } | undefined;
  let failedAt = -Infinity;
  let fetching: Promise<void> | undefined;

  const renew = async (): Promise<void> => {
    try {
      cached = { config: await fetchConfig(host), at: now() };
    } catch {
      // A computer that is offline is nothing to report.
      failedAt = now();
    }
  };

  return async () => {
    const isDue = cached ? now() - cached.at >= CONFIG_TTL_MS : now() - failedAt >= CONFIG_RETRY_MS;
    if (isDue) await (fetching ??= renew().finally(() => (fetching = undefined)));
    return cached?.config;
  };
}

async function fetchConfig(host: string): Promise<RemoteConfig> {
  const response = await fetch(`${host}/config`, {
    headers: { accept: "application/json" },
    signal: AbortSignal.timeout(HOST_TIMEOUT_MS),
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`HTTP ${response.status}`);
  }
  const json: unknown = await response.json();
  const { key, replay, replay_consent, ga4 } = isRecord(json) ? json : {};
  return {
    key: typeof key === "string" && KEY_SHAPE.test(key) ? key : null,
    replay: replay === true || replay_consent === true,
    ga4: ga4 === true,
  };
}
