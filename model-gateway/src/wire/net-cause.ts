/*
 * Digs through an error's nested causes for the first code and a joined text without repeats, and
 * recognises timeouts and aborts by name alone.
 */
import { cutText } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values";

const DEEPEST = 4;
const AGGREGATED_ERRORS_READ = 3;
const LONGEST_DETAIL = 240;

/** What lies below an error such as "fetch failed": the first code among its causes, and what they say. */
export function netCauseOf(error: unknown): { code?: string; detail?: string } {
  const visited = new Set<unknown>();
  const pieces = new Set<string>();
  let first: string | undefined;

  const visit = (value: unknown, depth: number): void => {
    if (!isRecord(value) || depth > DEEPEST || visited.has(value)) return;
    visited.add(value);
    // The outermost error adds nothing to the result, since the caller already holds it. Only what
    // lies below it is collected.
    if (depth > 0) {
      const code = typeof value.code === "string" ? value.code : undefined;
      const message = typeof value.message === "string" ? value.message.trim() : "";
      first ??= code;
      const piece = [code, message === code ? "" : message].filter(Boolean).join(" ");
      if (piece) pieces.add(piece);
    }
    // Aggregated errors are walked before the cause, so a code among them wins over the cause's
    // code. The visited set keeps a cycle of causes from being walked again.
    const aggregated: unknown[] = Array.isArray(value.errors) ? value.errors.slice(0, AGGREGATED_ERRORS_READ) : [];
    for (const below of [...aggregated, value.cause]) visit(below, depth + 1);
  };
  visit(error, 0);

  return {
    ...(first !== undefined && { code: first }),
    ...(pieces.size > 0 && { detail: cutText([...pieces].join("; "), LONGEST_DETAIL) }),
  };
}

export function isTimeoutOrAbort(error: unknown): boolean {
  return isRecord(error) && (error.name === "TimeoutError" || error.name === "AbortError");
}
