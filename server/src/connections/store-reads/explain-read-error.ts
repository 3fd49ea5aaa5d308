import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { cutCharacters } from "@plenvaro/contracts/text";
import { messageOf } from "@quorvane-ai/kiv-error";

export interface ReadFailure {
  reason: string;
  /** "auth": the person has to authorise the shop again. "connector": it couldn't be reached. */
  kind: "auth" | "connector" | "failed";
  /** The access scope that is missing. */
  scope?: string;
}

const NAMED_SCOPE = /(?:required access|access scope)[:\s`]*([a-z_]+)/i;
const REFUSED = /access.?denied|forbidden|\bnot\b.*\bscope/i;
const EXPIRED = /unauthenticated|unauthorized|reauth|expired|invalid.*token|401/i;
const UNREACHABLE = /ENOTFOUND|ECONNRE|ETIMEDOUT|fetch failed|timeout|network|provider_unavailable/i;
const SHORT = 60;
const USUAL = 160;

/** A read of the shop that failed, in words that say what to do. `hint` lists the scopes that the read needs. */
export function explainReadError(error: unknown, what: string, hint?: readonly string[]): ReadFailure {
  const text = textOfError(error);
  const named = NAMED_SCOPE.exec(text)?.[1];
  if (named !== undefined || REFUSED.test(text)) {
    const scope = named ?? hint?.[0];
    const reason = `店铺授权里缺${what}要的权限${scope ? `（${scope}）` : ""}，请到「连接页」重新授权并勾上这一项`;
    return { reason, kind: "auth", ...(scope !== undefined && { scope }) };
  }
  if (EXPIRED.test(text)) return { reason: "店铺授权失效了，请到连接页重新授权", kind: "auth" };
  const message = messageOf(error);
  if (UNREACHABLE.test(text)) {
    return { reason: `连不上 Shopify 或连接器（${cutCharacters(message, SHORT)}）`, kind: "connector" };
  }
  return { reason: `Shopify / 连接器没给出结果（${cutCharacters(message, USUAL)}）`, kind: "failed" };
}

/** The code and the provider's own words too: the message may be ours, for people. */
function textOfError(error: unknown): string {
  const { code, details } = recordOf(error);
  const { runtime_message, runtime_error_code } = recordOf(details);
  return [textOf(code), textOf(runtime_error_code), messageOf(error), textOf(runtime_message)].join(" ");
}
