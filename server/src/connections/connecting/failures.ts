/*
 * Explains in words a person can act on why a connect request failed. failureOf sorts the status
 * and code into a reason, then looks for more exact network advice, first in the code itself and
 * then in the egress report. The fixed message for the reason is used only when neither gives any.
 */
import { isIPv4 } from "node:net";
import type { ConnectDetail, EgressReport } from "@plenvaro/connect-adapter";

type FailureReason = "expired" | "denied" | "scope_missing" | "token_exchange" | "other";

/**
 * Codes for timeouts, resets and failed lookups count as token_exchange, together with the
 * provider's own errors. A code that isn't listed becomes "other".
 */
const REASON_BY_CODE: ReadonlyMap<string, FailureReason> = new Map([
  ["invalid_input", "denied"],
  ["access_denied", "denied"],
  ["scope_missing", "scope_missing"],
  ["request_expired", "expired"],
  ["invalid_oauth_state", "expired"],
  ...[
    "provider_error",
    "oauth_token_exchange_failed",
    "UND_ERR_CONNECT_TIMEOUT",
    "ETIMEDOUT",
    "ECONNRESET",
    "ENOTFOUND",
    "ECONNREFUSED",
  ].map((code) => [code, "token_exchange"] as const),
]);

const MESSAGES: Readonly<Record<FailureReason, string>> = {
  expired: "这次授权等太久了，重新连一次。",
  denied: "授权页上没有同意，所以没连上。",
  scope_missing: "授权页上少勾了权限。重新连一次，把列出的权限都勾上。",
  token_exchange: "你同意了，但对方没有把授权换给我们。",
  other: "没连上，重新连一次。",
};

const HOST_LABELS: ReadonlyMap<string, string> = new Map([
  ["oauth2.googleapis.com", "Google"],
  ["gmail.googleapis.com", "Google"],
  ["admin.shopify.com", "Shopify"],
  ["graph.facebook.com", "Meta"],
  ["open.feishu.cn", "飞书"],
]);

export function failureReasonOf(status: string, code: string | undefined): FailureReason {
  // An expired status wins over whatever code came with it.
  return status === "expired" ? "expired" : (REASON_BY_CODE.get(code ?? "") ?? "other");
}

/** Why a connect request came to nothing, with what the person can do about it. */
export function failureOf(
  { status, code }: ConnectDetail,
  egress: EgressReport | undefined,
  trusted: readonly string[],
): { reason: FailureReason; message: string } {
  const reason = failureReasonOf(status, code);
  // The code is searched for a blocked address whatever the reason. The egress report counts only
  // for token_exchange, because closed hosts don't explain a refusal or a missing scope.
  const advice = egressAdvice(code ?? "", trusted) ?? (reason === "token_exchange" && egressAdviceFor(egress));
  return { reason, message: advice || MESSAGES[reason] };
}

/** Nothing when every host can be reached. */
export function egressAdviceFor(report: EgressReport | undefined): string | undefined {
  const closed = report?.hosts.filter(({ ok }) => !ok) ?? [];
  if (!report || closed.length === 0) return undefined;
  // Hosts with the same label are named once: if oauth2.googleapis.com and gmail.googleapis.com
  // are both closed, the text says "Google" a single time. A host without a label appears as it
  // is.
  const names = [...new Set(closed.map(({ host }) => HOST_LABELS.get(host) ?? host))].join(" 和 ");
  const proxy = report.proxy
    ? `连接器正在走代理 ${report.proxy}，但还是连不上：这个代理本身可能没开，或者没有通向 ${names} 的线路。`
    : "连接器这边没有拿到任何代理设置（不需要开 TUN，系统代理就行；如果你开着 TUN，请确认它真的生效了）。";
  return `连接器连不上 ${names}。你的电脑需要能访问 ${names} 的网络；用代理的话，确认Plenvaro已识别到系统代理（设置 · 诊断里能看到）。${proxy}`;
}

/** `raw` is the runtime's own text. Nothing unless its guard took the provider's address for an inner one. */
export function egressAdvice(raw: string, trusted: readonly string[]): string | undefined {
  const blocked = /egress_blocked|(?<![\d.])\d{1,3}(?:\.\d{1,3}){3}(?![\d.])/.exec(raw)?.[0];
  if (blocked === undefined || (blocked !== "egress_blocked" && !isReservedIpv4(blocked))) return undefined;
  const start =
    "连不出去：你的网络在用代理的 fake-IP 模式——代理把外网域名解析成了保留网段的假地址，连接器的出站防护把它当成内网拦下了。";
  return trusted.length === 0
    ? `${start}要么让连接器改用公共 DNS 直接解析外网域名（开发环境跑 scripts/dev-real.sh 会自动这么做，重启生效），要么把这个域名加进信任名单（环境变量 PLENVARO_CONNECT_TRUSTED_HOSTS，逗号分隔）。`
    : `${start}已经放行的域名有：${trusted.join("、")}。要连的这个不在里面就一起加进去（环境变量 PLENVARO_CONNECT_TRUSTED_HOSTS，逗号分隔），或者让连接器改用公共 DNS。`;
}

export function isReservedIpv4(ip: string): boolean {
  if (!isIPv4(ip)) return false;
  const [first = 0, second = 0] = ip.split(".").map(Number);
  return (
    [0, 10, 127].includes(first) ||
    first >= 240 ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168) ||
    (first === 169 && second === 254) ||
    (first === 198 && (second === 18 || second === 19))
  );
}
