/*
 * Puts the end of a run into the words that its matter shows. A failure is worded from its message
 * where that already helps the person, and otherwise by its code. A stop is worded by its reason,
 * with the time limit that was reached. `isStoppedLine` reads such a line back, which is how
 * stuck-runs.ts finds that a stop was already told.
 */
import type { RunTimeLimits } from "@plenvaro/api";
import type { RunError } from "@plenvaro/contracts/runs";
import { hasCjk } from "@plenvaro/contracts/text";
import { isSourceFallbackOffText } from "@plenvaro/model-gateway";
import { CONTENT_REFUSED } from "@plenvaro/model-gateway/errors";
import { NO_MODEL_MESSAGE } from "../../models/index.ts";

type RunFailure = Pick<RunError, "code" | "message">;

export const INTERRUPTED_FAILURE_TEXT = "这次做到一半被打断了（比如服务重启），点重试再来一次";

export const INTERRUPTED: RunError = { code: "interrupted", message: INTERRUPTED_FAILURE_TEXT, retryable: true };

export const NO_MODEL: RunError = { code: "no_model", message: NO_MODEL_MESSAGE, retryable: true };

const SIGN_IN_TEXT = "模型的密钥或登录失效了，到设置里重新填好后点重试";
const QUOTA_TEXT = "模型那边的额度用完了或调用太频繁，充值或稍后再点重试";
const BUSY_TEXT = "模型那边这会儿没回上，点重试或稍后再试";
const INTERNAL_TEXT = "系统内部出了点问题，点重试再来一次";

const QUOTA_NOTICE = /quota|rate.?limit|too many requests|insufficient.{0,10}(?:balance|credit)|余额|配额|限流|太频繁/i;
/**
 * A longer message is more likely a dump that happens to mention a quota, so it is worded by its
 * code.
 */
const LONGEST_NOTICE = 120;

/**
 * A code that isn't here gets `INTERNAL_TEXT`.
 */
const TEXT_BY_CODE = new Map([
  ["budget_exhausted", "这次的额度用完了，调高额度后点重试"],
  ["provider_error", "AI 这次回得不对劲，点重试再来一次"],
  ["provider_unavailable", BUSY_TEXT],
  ["rate_limited", BUSY_TEXT],
  ["timeout", BUSY_TEXT],
  ["key_rejected", SIGN_IN_TEXT],
  ["out_of_quota", QUOTA_TEXT],
  [CONTENT_REFUSED, "模型拒绝回答这件事，换个说法或换个模型再试"],
  ["halted", "急停开着，模型调用都停了；松开急停后点重试"],
  [INTERRUPTED.code, INTERRUPTED.message],
  [NO_MODEL.code, NO_MODEL.message],
]);

/** What a person can do about a failed run. A provider's own words are shown only where they say that. */
export function runFailureText(error: RunFailure): string {
  const message = error.message.trim();
  if (isSourceFallbackOffText(message)) return message;
  if (error.code === "unauthenticated" && message !== "") return hasCjk(message) ? message : SIGN_IN_TEXT;
  // Tested before the code: "Too many requests" under `provider_error` gives `QUOTA_TEXT`, and not
  // the text for that code. A short notice in Chinese is shown as it is.
  if (message.length <= LONGEST_NOTICE && QUOTA_NOTICE.test(message)) return hasCjk(message) ? message : QUOTA_TEXT;
  return TEXT_BY_CODE.get(error.code) ?? INTERNAL_TEXT;
}

export function failureLine(error: RunFailure): string {
  return `没跑成：${runFailureText(error)}`;
}

/** `partial` says whether what the run had found follows the line. */
export function stoppedLine(reason: string, limits: RunTimeLimits, partial: boolean): string {
  const rest = partial
    ? "：已经查到的部分在下面，点「接着跑」可以接着做。"
    : "，还没拿到可用的结果；点「接着跑」可以再来一次。";
  if (reason === "idle_timeout") return `这次太久没有动静（${minutes(limits.idle_timeout_seconds)}），被停了${rest}`;
  if (reason === "max_duration") return `这次跑太久被停了（超过 ${minutes(limits.max_duration_seconds)}上限）${rest}`;
  // Any other reason, "user" among them, gets the plain line.
  return `这次被停下了${rest}`;
}

export function isStoppedLine(text: string): boolean {
  // These openings must stay the same as those in `stoppedLine`. If they differ, a stopped run
  // whose end is not in the log is no longer known as stopped.
  return /^这次(?:太久没有动静|跑太久被停了|被停下了)/.test(text);
}

/**
 * Rounds to a tenth of a minute: 100 seconds give 17 tenths, so 1.7. The floor of 0.1 keeps a very
 * short limit from reading as 0.
 */
function minutes(seconds: number): string {
  return `${Math.max(0.1, Math.round(seconds / 6) / 10)} 分钟`;
}
