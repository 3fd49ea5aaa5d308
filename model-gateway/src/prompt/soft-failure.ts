import type { JsonObject } from "@plenvaro/contracts";
import { jsonInAnswer } from "@plenvaro/contracts/text";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";

/** A result that only reports a failure is short. Longer ones aren't parsed at every step. */
const LONGEST_FAILURE = 4000;

const CODE = /^(?:[a-z_]{1,48}|[A-Z_]{1,48})$/;
const NEEDS_USER = /^(?:needs?_\w+|missing_\w+|not_connected|not_configured|login_required)$/;
const FAILED = /^(?:error|failed|failure|blocked|refused|unavailable|not_found)$/;
const FAILURE_CODE = /^(?:invalid_\w+|not_future|internal_error|\w+_(?:not_found|too_high|out_of_range))$/;

export type SoftFailure = {
  /** "needs_user" when only the person can supply what is missing. */
  kind: "failed" | "needs_user";
  /** What gave it away, such as "ok:false". */
  shape: string;
  /** The result's own code, or empty. It goes into the event log, and a sentence might quote a draft or a recipient. */
  reason: string;
};

/** Whether a tool's result, fenced or not, says by its own members that the tool didn't succeed. */
export function softFailureOf(text: string): SoftFailure | undefined {
  const result = text.length <= LONGEST_FAILURE && text.includes("{") ? jsonInAnswer(text) : undefined;
  if (!isJsonObject(result)) return undefined;
  return failureIn(result) ?? (isJsonObject(result.data) ? failureIn(result.data) : undefined);
}

function failureIn(result: JsonObject): SoftFailure | undefined {
  const shape = shapeOf(result);
  if (!shape) return undefined;
  const { status, code, reason, error } = result;
  const needsUser = result.needs_user === true || [status, code, reason].some((word) => isWord(word, NEEDS_USER));
  const told = [reason, code, error, status].find((word) => isWord(word, CODE));
  return { kind: needsUser ? "needs_user" : "failed", shape, reason: typeof told === "string" ? told : "" };
}

function shapeOf({ ok, success, needs_user, status, code, error }: JsonObject): string | undefined {
  if (ok === false) return "ok:false";
  if (success === false) return "success:false";
  if (needs_user === true) return "needs_user";
  if (isWord(status, FAILED) || isWord(status, NEEDS_USER)) return "status";
  if (isWord(code, FAILURE_CODE)) return "code";
  return error ? "error" : undefined;
}

function isWord(value: unknown, words: RegExp): boolean {
  return typeof value === "string" && words.test(value);
}
