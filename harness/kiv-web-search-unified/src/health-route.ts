/*
 * Serves a JSON report on the state of the search backends over HTTP. The handler checks the
 * method, builds the report from the configured backends and the health table shared by the whole
 * process, and writes status and body in one go.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import type { ConfiguredBackend } from "./configured-backend.ts";
import { backendHealth, sanitizeError } from "./health.ts";

interface ExactRoute {
  readonly kind: "exact";
  readonly path: string;
  readonly handler: (request: IncomingMessage, response: ServerResponse) => void;
}

/** Tells how each backend's latest call went. It calls none itself. */
export function healthRoute(backends: readonly ConfiguredBackend[]): ExactRoute {
  return {
    kind: "exact",
    path: "/api/unified-search/health",
    handler({ method }, response) {
      const [status, body] = answerTo(method, backends);
      // Spreading false adds nothing, so the allow header goes out only with a 405.
      response.writeHead(status, { "content-type": "application/json", ...(status === 405 && { allow: "GET, HEAD" }) });
      // Node sends no body in answer to HEAD, so both methods can share this line.
      response.end(JSON.stringify(body));
    },
  };
}

function answerTo(method: string | undefined, backends: readonly ConfiguredBackend[]): [status: number, body: object] {
  if (method !== "GET" && method !== "HEAD") return [405, { ok: false, error: "method not allowed (GET only)" }];
  try {
    return [200, healthReport(backends)];
  } catch (error) {
    // An error with an empty message would leave the text blank, hence the fallback.
    return [500, { ok: false, error: sanitizeError(error) || "health report failed" }];
  }
}

function healthReport(backends: readonly ConfiguredBackend[]): object {
  const rows = backends.map(({ id, enabled, requiresKey }) => {
    // Missing until a call has been recorded. Then reachable is null, which is distinct from false
    // for a failed call.
    const health = backendHealth.get(id);
    return {
      id,
      enabled,
      keyless: !requiresKey,
      reachable: health?.ok ?? null,
      lastOk: health?.lastOkAt ?? null,
      lastError: health?.ok === false ? health.error || "unknown error" : null,
    };
  });
  // The counts cover enabled backends, while the list holds all: with ten rows, three enabled and
  // one of those needing a key, they are 3 and 2.
  const enabled = rows.filter((row) => row.enabled);
  const keyless = enabled.filter((row) => row.keyless);
  return { ok: true, enabled: enabled.length, keyless: keyless.length, updatedAt: Date.now(), backends: rows };
}
