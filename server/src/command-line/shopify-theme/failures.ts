import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { jsonInAnswer } from "@plenvaro/contracts/text";
import type { ShopifyRun } from "./run-shopify.ts";
import { ShopifyThemeError, type ShopifyThemeErrorCode } from "./theme-error.ts";

/** The first that fits says why a command failed. */
const CAUSES: readonly (readonly [RegExp, ShopifyThemeErrorCode, string])[] = [
  [
    /\blog ?in\b|authori[sz]ation|unauthori[sz]ed|access token|\b401\b|\b403\b/i,
    "needs_login",
    "Shopify 不认这次的登录。重新登录 Shopify CLI，或者重新连接这家店，再试一次。",
  ],
  [
    /theme .*(?:not found|doesn't exist|does not exist)|\b404\b/i,
    "not_found",
    "店里找不到这份主题，可能已经被人删了。",
  ],
  [
    /ENOTFOUND|EAI_AGAIN|ECONNRESET|ECONNREFUSED|ETIMEDOUT|fetch failed|getaddrinfo|network/i,
    "network",
    "连不上 Shopify。检查网络后再试。",
  ],
];
const LONGEST_DETAIL = 2_000;

/** Why a command failed. `words` are those that it was called by, such as "theme pull". */
export function cliFailure(words: string, run: ShopifyRun, scrub: (text: string) => string): ShopifyThemeError {
  // The reason stands at the end.
  const detail = scrub(`${run.stdout}\n${run.stderr}`).trim().slice(-LONGEST_DETAIL);
  const [, code, message] = CAUSES.find(([pattern]) => pattern.test(detail)) ?? [];
  return new ShopifyThemeError(code ?? "failed", message ?? `Shopify CLI 没做成这一步（${words}）`, { detail });
}

/** The JSON that a command printed, among whatever else. `label` names what was done, for people. */
export function readCliJson(stdout: string, label: string, scrub: (text: string) => string): unknown {
  const json = jsonInAnswer(stdout);
  if (json !== undefined) return json;
  const detail = scrub(stdout).trim().slice(-LONGEST_DETAIL);
  throw new ShopifyThemeError("bad_output", `${label}：CLI 回的不是 JSON`, { detail });
}

/** The command itself failed, and says so in its JSON. */
export function hasFatalError(json: unknown): boolean {
  const { error } = recordOf(json);
  return textOf(error) !== "" || textOf(recordOf(error).message) !== "";
}
