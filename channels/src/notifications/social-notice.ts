import { createHash } from "node:crypto";
import {
  arcChainStatus,
  dkimPassFor,
  domainOf,
  hasPlatformDkimSignature,
  headerValues,
  type MailHeaders,
  parseAuthClauses,
  siteOf,
} from "./authentication.ts";
import type { ReceivedMail } from "./forwarding.ts";
import { type NoticePlatform, platformOfMail, type PostRef, postRefOfUrl } from "./platforms.ts";

export const SOCIAL_NOTICE_LABEL = "social_notice";

export type NoticeKind = "message" | "reply" | "mention" | "comment";

/** A reason to look at the platform. It carries nothing of what was written there. */
export interface SocialNotice extends Partial<PostRef> {
  platform: NoticePlatform;
  kind: NoticeKind;
  /** The same for a mail that arrives twice, by whichever way. */
  fingerprint: string;
  verified: boolean;
}

/** The first that fits counts. */
const KINDS: readonly [NoticeKind, RegExp][] = [
  ["message", /sent you a (?:new |direct )?(?:message|chat)|new (?:direct )?messages?|messaged you|私信|发来了?消息/i],
  ["reply", /\breplied\b|new repl(?:y|ies)|回复了/i],
  ["mention", /\b(?:mentioned|tagged)\b|提到了|提及|标记了/i],
  ["comment", /\bcommented\b|new comments?|评论/i],
];

const MAX_LINKS = 200;
const MAX_LINK_LENGTH = 4000;
const LEAD_LENGTH = 300;

/** Nothing for other mail, be it a platform's login code, digest or advertisement. */
export function socialNoticeOf(mail: ReceivedMail): SocialNotice | undefined {
  const { from_email, subject, text, html = "", message_id, date } = mail;
  const links = (`${text}\n${html}`.match(/https?:\/\/[^\s"'<>]+/gi) ?? [])
    .slice(0, MAX_LINKS)
    .map((link) => link.slice(0, MAX_LINK_LENGTH).replaceAll("&amp;", "&"));
  const platform = platformOfMail(domainOf(from_email), links)?.rule.platform;
  const kind = kindOf(subject) ?? kindOf(text.slice(0, LEAD_LENGTH));
  if (!platform || !kind) return undefined;

  const refs = links.flatMap((link) => postRefOfUrl(platform, link) ?? []);
  const identity = JSON.stringify([platform, message_id ?? [subject, date, text, html]]);
  return {
    platform,
    kind,
    fingerprint: createHash("sha256").update(identity).digest("hex").slice(0, 32),
    ...(refs.find(({ comment_ref }) => comment_ref) ?? refs[0]),
    verified: verifyDoorbellSource(mail),
  };
}

function kindOf(text: string): NoticeKind | undefined {
  return KINDS.find(([, words]) => words.test(text))?.[0];
}

/** Whether the receiving server vouches that the mail comes from the platform that it names as its sender. */
export function verifyDoorbellSource({ from_email, headers }: Pick<ReceivedMail, "from_email" | "headers">): boolean {
  const base = platformOfMail(domainOf(from_email), [])?.base;
  return base !== undefined && (dkimPassFor(headers, base) || passedBeforeForwarding(headers, base));
}

/** A forwarder may break the signature. Then its own check counts, if our server found the chain of seals intact. */
function passedBeforeForwarding(headers: MailHeaders, base: string): boolean {
  const [ours = ""] = headerValues(headers, "authentication-results");
  const isChainIntact = parseAuthClauses(ours).some(({ mech, result }) => mech === "arc" && result === "pass");
  const sealers = headerValues(headers, "arc-seal").map((seal) => /(?:^|;)\s*d=([^;\s]+)/i.exec(seal)?.[1] ?? "");
  return (
    isChainIntact &&
    arcChainStatus(headers) !== "fail" &&
    sealers.length > 0 &&
    sealers.every((domain) => TRUSTED_SEALERS.has(siteOf(domain.toLowerCase()))) &&
    hasPlatformDkimSignature(headers, siteOf(base)) &&
    dkimPassFor(
      { "authentication-results": headerValues(headers, "arc-authentication-results").filter(isFirstHop) },
      base,
    )
  );
}

/** Anybody can seal a chain that says what they like, so only the big mail providers' seals count. */
const TRUSTED_SEALERS = new Set(["google.com", "microsoft.com"]);

function isFirstHop(results: string): boolean {
  return /^\s*i=1\s*;/.test(results);
}
