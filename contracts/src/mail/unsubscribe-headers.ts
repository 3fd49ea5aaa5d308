import { recordOf, textOf } from "../text/lenient.ts";

export interface UnsubscribeTargets {
  mailto?: string;
  https_url?: string;
}

/** A line break would start a new header, an angle bracket a new target. */
const BREAKS_OUT = /[\s\p{Cc}<>]/u;

/** The `List-Unsubscribe` header (RFC 2369) and, with a web address, its one-click form (RFC 8058). */
export function buildUnsubscribeHeaders(input: UnsubscribeTargets): Record<string, string> {
  const { https_url, mailto } = recordOf(input);
  const url = safeTarget(https_url);
  const address = safeTarget(mailto);
  const targets = [url && `<${url}>`, address && `<mailto:${address}?subject=unsubscribe>`].filter(Boolean);
  if (targets.length === 0) return {};
  return {
    "List-Unsubscribe": targets.join(", "),
    ...(url && { "List-Unsubscribe-Post": "List-Unsubscribe=One-Click" }),
  };
}

function safeTarget(raw: unknown): string {
  const target = textOf(raw).trim();
  return BREAKS_OUT.test(target) ? "" : target;
}
