/** "app_password": the provider refuses the account's own password from a mail client. "oauth": it takes no password at all. */
export type MailboxAuth = "password" | "app_password" | "oauth";

/**
 * One provider's row: where its servers are, how its accounts log in, and what its domains look
 * like from outside.
 */
export interface MailboxPreset {
  id: string;
  label: string;
  imap_host: string;
  imap_port: number;
  smtp_host: string;
  /**
   * Port 465 speaks TLS from the first byte, while 587 starts in plain text and upgrades with
   * STARTTLS. The row has no flag for this, so `secure` in an `SmtpConfig` has to be set to suit
   * the port.
   */
  smtp_port: number;
  /**
   * An "oauth" row still has its hosts and ports filled in, as Outlook's does, so their presence
   * doesn't mean that a password will work.
   */
  auth: MailboxAuth;
  /**
   * Holds what the other fields can't, such as the different servers that Zoho gives to paid
   * organisations.
   */
  note: string;
  help_url?: string;
  /**
   * Endings of MX host names, which can overlap between rows. "mxbiz1.qq.com" also ends in
   * "qq.com", and "qiye163mx01.mxmail.netease.com" in "163mx01.mxmail.netease.com", so the
   * business rows must stay above the personal ones. For a row with empty `domains`, this is the
   * only thing in the table to recognise it by.
   */
  mx_suffixes: readonly string[];
  /** For when no MX record can be had. */
  domains: readonly string[];
}

/**
 * The part that the rows share: IMAP is on 993 throughout, and SMTP on 465 unless a row passes its
 * own port, as Outlook and iCloud do with 587.
 */
const servers = (imap_host: string, smtp_host: string, smtp_port = 465) => ({
  imap_host,
  imap_port: 993,
  smtp_host,
  smtp_port,
});

/**
 * Builds the row of a personal NetEase domain. "163.com" with "163" gives the id "netease_163",
 * the hosts "imap.163.com" and "smtp.163.com", and MX names from "163mx01.mxmail.netease.com" to
 * "163mx00.mxmail.netease.com". Only the first label of the domain goes into the id, so two
 * domains that share it would get the same id.
 */
const netease = (domain: string, mx: string): MailboxPreset => ({
  id: `netease_${domain.split(".")[0]}`,
  label: `网易 ${domain} 邮箱`,
  ...servers(`imap.${domain}`, `smtp.${domain}`),
  auth: "app_password",
  note: "先在网页版「设置 → POP3/SMTP/IMAP」里开启 IMAP/SMTP，密码处填授权码。",
  mx_suffixes: [1, 2, 3, 0].map((n) => `${mx}mx0${n}.mxmail.netease.com`),
  domains: [domain],
});

/** The first match wins, so a provider's business mail stands before its personal mail. */
export const MAILBOX_PRESETS: readonly MailboxPreset[] = [
  {
    id: "gmail",
    label: "Gmail / Google Workspace",
    ...servers("imap.gmail.com", "smtp.gmail.com"),
    auth: "app_password",
    note: "先给 Google 账号开两步验证，再生成一个应用专用密码填在密码处。",
    help_url: "https://support.google.com/accounts/answer/185833",
    mx_suffixes: ["google.com", "googlemail.com"],
    domains: ["gmail.com", "googlemail.com"],
  },
  {
    id: "outlook",
    label: "Outlook / Microsoft 365",
    ...servers("outlook.office365.com", "smtp.office365.com", 587),
    auth: "oauth",
    note: "微软已停用密码登录 IMAP，这类邮箱用密码连不上；可以把来信转发到另一只邮箱再连。",
    mx_suffixes: ["outlook.com", "mx.microsoft"],
    domains: ["outlook.com", "hotmail.com", "live.com", "msn.com"],
  },
  {
    id: "tencent_exmail",
    label: "腾讯企业邮",
    ...servers("imap.exmail.qq.com", "smtp.exmail.qq.com"),
    auth: "app_password",
    note: "在「设置 → 收发信设置」里开启 IMAP/SMTP；开了安全登录的，密码处填客户端专用密码。",
    mx_suffixes: ["mxbiz1.qq.com", "mxbiz2.qq.com"],
    domains: [],
  },
  {
    id: "qq",
    label: "QQ 邮箱",
    ...servers("imap.qq.com", "smtp.qq.com"),
    auth: "app_password",
    note: "先在网页版的账号设置里开启 IMAP/SMTP 服务，密码处填授权码。",
    mx_suffixes: ["qq.com"],
    domains: ["qq.com", "vip.qq.com", "foxmail.com"],
  },
  {
    id: "netease_qiye",
    label: "网易企业邮",
    ...servers("imap.qiye.163.com", "smtp.qiye.163.com"),
    auth: "app_password",
    note: "在「设置 → 客户端设置」里开启 IMAP；管理员要求授权密码的，密码处填客户端授权密码。",
    mx_suffixes: [
      "qiye163mx01.mxmail.netease.com",
      "qiye163mx02.mxmail.netease.com",
      "qiye.163.com",
      "qiye.ntes53.netease.com",
    ],
    domains: [],
  },
  netease("163.com", "163"),
  netease("126.com", "126"),
  netease("yeah.net", "yeah"),
  {
    id: "aliyun_qiye",
    label: "阿里企业邮箱",
    ...servers("imap.qiye.aliyun.com", "smtp.qiye.aliyun.com"),
    auth: "password",
    note: "管理员要允许第三方客户端登录；开了三方客户端安全密码的，密码处填它。",
    mx_suffixes: ["mxhichina.com", "qiye.aliyun.com"],
    domains: [],
  },
  {
    id: "feishu",
    label: "飞书邮箱",
    ...servers("imap.feishu.cn", "smtp.feishu.cn"),
    auth: "app_password",
    note: "在飞书「设置 → 邮箱 → 第三方邮箱客户端登录」里生成专用密码。",
    mx_suffixes: ["feishu.cn"],
    domains: [],
  },
  {
    id: "zoho",
    label: "Zoho Mail",
    ...servers("imap.zoho.com", "smtp.zoho.com"),
    auth: "password",
    note: "先在设置里开启 IMAP；开了两步验证的填应用专用密码。付费组织的服务器是 imappro / smtppro.zoho.com。",
    mx_suffixes: ["zoho.com"],
    domains: ["zoho.com", "zohomail.com"],
  },
  {
    id: "icloud",
    label: "iCloud 邮箱",
    ...servers("imap.mail.me.com", "smtp.mail.me.com", 587),
    auth: "app_password",
    note: "在 Apple 账户的「登录与安全」里生成 App 专用密码。",
    mx_suffixes: ["mail.icloud.com"],
    domains: ["icloud.com", "me.com", "mac.com"],
  },
  {
    id: "yahoo",
    label: "Yahoo Mail",
    ...servers("imap.mail.yahoo.com", "smtp.mail.yahoo.com"),
    auth: "app_password",
    note: "在账号安全页生成应用密码填在密码处。",
    mx_suffixes: ["am0.yahoodns.net"],
    domains: ["yahoo.com", "ymail.com"],
  },
  {
    id: "fastmail",
    label: "Fastmail",
    ...servers("imap.fastmail.com", "smtp.fastmail.com"),
    auth: "app_password",
    note: "在「Settings → Privacy & Security」里生成应用密码。",
    mx_suffixes: ["messagingengine.com"],
    domains: ["fastmail.com"],
  },
];
