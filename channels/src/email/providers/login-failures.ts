/*
 * Turns the error text of a failed mailbox connection into a reason and a Chinese message for the
 * person. The text is tried against an ordered list of patterns, and a plain refusal is refined by
 * what the preset of that host says about its login. The reason then picks the message, worded for
 * the receiving or the sending server.
 */
import type { PasswordPurpose } from "../password.ts";
import { MAILBOX_PRESETS } from "./mailbox-presets.ts";

/**
 * "app_password_required" and "oauth_required" are reached in two ways: from the error text, or
 * from the host's preset after a refusal. "unknown" has no pattern and is the fallback.
 */
export type MailFailureReason =
  | "missing_password"
  | "bad_credentials"
  | "app_password_required"
  | "oauth_required"
  | "service_disabled"
  | "rate_limited"
  | "host_not_found"
  | "unreachable"
  | "tls_failed"
  | "unknown";

export interface MailFailure {
  reason: MailFailureReason;
  /** What the person can do about it. */
  message: string;
  /** The failure as it was reported. */
  detail: string;
}

/** The first match wins: a refused login is the last guess, since most of the others are reported as one too. */
const SIGNS: readonly [MailFailureReason, RegExp][] = [
  ["missing_password", /要口令|CredentialSource/],
  ["host_not_found", /ENOTFOUND|EAI_AGAIN|EDNS/],
  ["tls_failed", /certificate|CERT_|self.signed|wrong version number|\bSSL routines|ETLS|ERR_(?:SSL|TLS)/i],
  ["unreachable", /ECONN|E(?:HOST|NET)UNREACH|ETIME|timeout|timed out|connection (?:closed|not available)|greeting/i],
  ["oauth_required", /basic auth\w* (?:is )?(?:disabled|blocked)|BasicAuthBlocked/i],
  ["app_password_required", /application-specific|app(?:lication)? password|authori[sz](?:ation|ed) code|授权码/i],
  ["service_disabled", /(?:imap|smtp)[\w ]{0,40}(?:disabled|not enabled)|not enabled for imap|unsafe login|未开启/i],
  ["rate_limited", /too many|rate limit|try again later|频繁/i],
  ["bad_credentials", /auth|login|credentials|password|\b53[045]\b/i],
];

/**
 * Being a `Record` over the reasons, it fails to compile when a new reason has no message.
 */
const MESSAGES: Record<MailFailureReason, (server: string) => string> = {
  missing_password: () => "还没有填邮箱密码",
  bad_credentials: (server) => `${server}不认这个账号或密码，请核对后再试`,
  app_password_required: (server) => `${server}不认这个密码：这家邮箱要填授权码或应用专用密码，不是网页登录密码`,
  oauth_required: () => "这家邮箱已停用密码登录，用密码连不上",
  service_disabled: () => "这只邮箱还没开启 IMAP / SMTP，请先到邮箱设置里打开",
  rate_limited: (server) => `${server}嫌登录太频繁，请过几分钟再试`,
  host_not_found: (server) => `找不到${server}，请核对服务器地址`,
  unreachable: (server) => `连不上${server}，请核对地址和端口，或检查网络`,
  tls_failed: (server) => `和${server}建立加密连接失败，请核对端口、加密方式和证书`,
  unknown: (server) => `${server}没有通过检查`,
};

export function classifyMailFailure(detail: string, protocol: PasswordPurpose, host: string): MailFailure {
  // "Too many login attempts" matches both the rate-limit and the credentials pattern; the earlier
  // one decides, giving "rate_limited".
  const sign = SIGNS.find(([, pattern]) => pattern.test(detail))?.[0] ?? "unknown";
  // "535 Authentication failed" matches only the last pattern; at a host whose preset asks for an
  // app password it becomes "app_password_required".
  const reason = sign === "bad_credentials" ? refusalAt(host.toLowerCase()) : sign;
  return { reason, message: MESSAGES[reason](protocol === "imap" ? "收信服务器" : "发信服务器"), detail };
}

/** Providers seldom say that they want another kind of password; their preset knows. */
function refusalAt(host: string): MailFailureReason {
  // The whole host name has to match, so a server outside the presets stays at "bad_credentials".
  const auth = MAILBOX_PRESETS.find(({ imap_host, smtp_host }) => host === imap_host || host === smtp_host)?.auth;
  if (auth === "oauth") return "oauth_required";
  return auth === "app_password" ? "app_password_required" : "bad_credentials";
}
