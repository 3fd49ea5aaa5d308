import { NOREPLY } from "@plenvaro/contracts/mail";

export interface HistoryMail {
  from: { email: string };
  /** By their names in lower case. */
  headers: Readonly<Record<string, string>>;
  /** What triage made of the mail. */
  kind?: string;
}

/** The kinds that are notices, which no person wrote to us. */
const NOTICE_KINDS: ReadonlySet<unknown> = new Set(["billing_system", "logistics", "marketing"]);
const BULK_PRECEDENCE = /^(?:bulk|list|junk)$/i;

/** Newsletters, lists and whatever a machine sent. */
export function isBulkMail({ from, headers, kind }: HistoryMail): boolean {
  const automatic = headers["auto-submitted"]?.trim().toLowerCase();
  return (
    headers["list-unsubscribe"] !== undefined ||
    headers["list-id"] !== undefined ||
    BULK_PRECEDENCE.test(headers.precedence?.trim() ?? "") ||
    (automatic !== undefined && automatic !== "no") ||
    NOREPLY.test(from.email) ||
    NOTICE_KINDS.has(kind)
  );
}

/** Each introduces an older mail, which fills the rest. */
const QUOTE_OPENINGS = [
  /^on .{4,200} wrote:$/i,
  /^在.{2,200}写道[:：]$/,
  /^-{2,} *(?:original message|原始邮件) *-{2,}$/i,
  /^_{5,}$/,
];
const FORWARDED_HEADER = /^(?:From|发件人)[:：]\s/;

/** What the writer of a mail added to those that it quotes. */
export function stripQuoted(text: string): string {
  const own: string[] = [];
  for (const line of text.replace(/\r\n?/g, "\n").split("\n")) {
    const trimmed = line.trim();
    if (QUOTE_OPENINGS.some((opening) => opening.test(trimmed))) break;
    if (own.length > 0 && FORWARDED_HEADER.test(trimmed)) break;
    if (!trimmed.startsWith(">")) own.push(line);
  }
  return own.join("\n").trim();
}
