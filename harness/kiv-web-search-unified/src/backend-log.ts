/*
 * Turns a backend's request and outcome into single log lines of bounded length, with the key
 * masked. Logging is optional and can't make a search fail.
 */
import { headOfText } from "@quorvane-ai/kiv-output-retention";
import { maskSecrets } from "@quorvane-ai/kiv-web/wire";
import type { BackendHooks, RecordedRequest } from "./backends/backend.ts";
import type { UnifiedSearchHost } from "./plugin.ts";

const MAX_BODY_CHARS = 200;
const MAX_OUTCOME_CHARS = 500;

/** Hooks that write a line for a backend's request and one for its outcome. Neither holds the key. */
export function loggingHooks(id: string, logger: UnifiedSearchHost["logger"], apiKey = ""): BackendHooks {
  const mask = (text: string): string => maskSecrets(text, [apiKey]);
  const log = (level: "debug" | "warn", line: string): void => {
    try {
      // The line is an argument of "%s", so a percent sign in a query isn't read as a format.
      logger?.[level]("%s", `[websearch:${id}] ${line}`);
    } catch {
      // A search is worth more than its log line.
    }
  };
  return {
    recordRequest: (request) => log("debug", `request ${requestSummary(request, mask)}`),
    recordOutcome(outcome) {
      // Masked before it is cut: a key split by the cut would no longer match and part of it would
      // show.
      const json = headOfText(mask(JSON.stringify(outcome)), MAX_OUTCOME_CHARS);
      log(outcome.status === "error" ? "warn" : "debug", `outcome ${json}`);
    },
  };
}

/**
 * Headers are left out of the line altogether.
 */
function requestSummary({ endpoint, toolName, body }: RecordedRequest, mask: (text: string) => string): string {
  const target = toolName === undefined ? mask(endpoint) : `${mask(endpoint)} tool=${toolName}`;
  if (body === undefined) return target;
  const json = mask(JSON.stringify(body));
  // A body of 200 characters is written whole, while one of 201 is cut and ends in dots.
  return `${target} body=${json.length > MAX_BODY_CHARS ? `${headOfText(json, MAX_BODY_CHARS)}...` : json}`;
}
