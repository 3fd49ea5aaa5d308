import { errorChain } from "@quorvane-ai/kiv-llm/errors";
import { headOfText } from "@quorvane-ai/kiv-output-retention";
import { maskSecrets } from "@quorvane-ai/kiv-web/wire";

const DEFAULT_THRESHOLD = 3;
const DEFAULT_COOLDOWN_MS = 60_000;
const MAX_ERROR_CHARS = 300;

/** How a call of a backend ended. Times are milliseconds since the epoch. */
interface CallEnding {
  readonly ok: boolean;
  readonly at: number;
  /** How long it took. */
  readonly ms: number;
  /** Sanitized. */
  readonly error?: string;
}

export interface BackendHealth extends CallEnding {
  readonly lastOkAt: number | null;
  /** The failures since the last success. */
  readonly failCount: number;
  /** Until when the circuit breaker keeps the backend out; 0 when it doesn't. */
  readonly cooledUntil: number;
}

interface BreakerSettings {
  readonly threshold?: number | null | undefined;
  readonly cooldownMs?: number | null | undefined;
}

/** By backend id. One for the whole process: a service that is down is down for every instance of the plugin. */
export const backendHealth = new Map<string, BackendHealth>();

export function recordHealth(id: string, ending: CallEnding, breaker: BreakerSettings): void {
  const previous = backendHealth.get(id);
  const lastOkAt = ending.ok ? ending.at : (previous?.lastOkAt ?? null);
  backendHealth.set(id, { ...ending, lastOkAt, ...foldBreaker(previous, ending, breaker) });
}

export function isCooling(health: BackendHealth | undefined, now: number): boolean {
  return health !== undefined && health.cooledUntil > now;
}

/** The table as metrics want it: no error texts. */
export function healthObservations(
  now = Date.now(),
): (Pick<BackendHealth, "ok" | "ms" | "at" | "failCount"> & { id: string; cooled: boolean })[] {
  return [...backendHealth].map(([id, health]) => {
    const { ok, ms, at, failCount } = health;
    return { id, ok, ms, at, failCount, cooled: isCooling(health, now) };
  });
}

/** A failure as one short line without secrets. */
export function sanitizeError(error: unknown): string {
  const text = error instanceof Error ? error.message : errorChain(error ?? "");
  return headOfText(maskSecrets(text).replaceAll(/\s+/g, " "), MAX_ERROR_CHARS);
}

/** After the cool-down one call gets through, and when that fails too, the cool-down begins anew. */
function foldBreaker(
  previous: BackendHealth | undefined,
  { ok, at }: CallEnding,
  settings: BreakerSettings,
): Pick<BackendHealth, "failCount" | "cooledUntil"> {
  if (ok) return { failCount: 0, cooledUntil: 0 };
  const threshold = Math.max(1, Math.floor(settings.threshold || DEFAULT_THRESHOLD));
  const cooldownMs = Math.max(0, Math.floor(settings.cooldownMs ?? DEFAULT_COOLDOWN_MS) || 0);
  const failCount = (previous?.failCount ?? 0) + 1;
  return { failCount, cooledUntil: failCount >= threshold ? at + cooldownMs : (previous?.cooledUntil ?? 0) };
}
