/*
 * Turns HTTP statuses and thrown errors into words and kinds that a person can be shown. Both
 * error readers walk the chain of causes, because the telling detail often lies below the error
 * that was caught.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";

export type FailureKind = "dns" | "timeout" | "unreachable";

const STATUS_WORDS = new Map([
  [401, "要登录才看得到（401）"],
  [403, "对方拒绝了（403）"],
  [404, "这个页面不存在（404）"],
  [429, "对方在限流（429），先不抓了"],
  [430, "对方的机器人防护拦了（430）"],
]);

export function sayStatus(status: number | undefined): string {
  if (status === undefined || !Number.isFinite(status) || status <= 0) return "对方没给回话（连状态码都没拿到）";
  // Unlisted statuses fall into two groups: 503 is told as a server error, 418 as simply not
  // fetched.
  return STATUS_WORDS.get(status) ?? (status >= 500 ? `对方服务器出错（${status}）` : `没取到（${status}）`);
}

/** Never the error's own code, which only says that the fetch failed. */
export function causeCodeOf(error: unknown): string | undefined {
  // The outermost code is skipped, but the first of its grouped errors counts, as in an
  // AggregateError from several connection attempts.
  return chainOf(error, 5)
    .flatMap(({ code, errors }, level) => {
      const first: unknown = Array.isArray(errors) ? errors[0] : undefined;
      return [level > 0 && code, isRecord(first) && first.code];
    })
    .find((code) => typeof code === "string");
}

export function failureKindOf(error: unknown): FailureKind {
  const said = chainOf(error, 4)
    .flatMap(({ code, name, message }) => [code, name, message])
    .filter((text) => typeof text === "string")
    .join(" ");
  // DNS is tested first, so a chain that mentions both a failed lookup and a timeout is "dns".
  if (/ENOTFOUND|EAI_AGAIN|getaddrinfo/i.test(said)) return "dns";
  return /abort|timeout|ETIMEDOUT/i.test(said) ? "timeout" : "unreachable";
}

/**
 * The level limit also ends a chain whose causes form a circle.
 */
function chainOf(error: unknown, levels: number): Record<string, unknown>[] {
  return levels > 0 && isRecord(error) ? [error, ...chainOf(error.cause, levels - 1)] : [];
}
