import type { Environment } from "../assembly/server.ts";

const TELEMETRY_HOST_ENV = "PLENVARO_TELEMETRY_HOST";

export const TELEMETRY_FILE = "telemetry.json";

/** There is no built-in one: without the variable nothing is fetched or sent. */
export function telemetryHost(env: Environment): string | undefined {
  const url = URL.parse(env[TELEMETRY_HOST_ENV]?.trim() ?? "");
  return url && ["http:", "https:"].includes(url.protocol) ? url.origin : undefined;
}
