import type { JsonValue } from "./json.ts";
import { scrubInbound } from "./mask-sensitive.ts";
import { LABELLED_SECRET_PATTERNS, SECRET_PATTERNS } from "./secret-patterns.ts";

/** Stands in a log where a secret stood. */
export const REDACTED = "[redacted:secret]";

const SHORTEST_LITERAL = 8;

/** A filter for log lines. `literals` are the secrets that the process knows. */
export function createLogRedactor(literals: readonly string[] = []): (text: string) => string {
  const known = literals
    .filter((literal) => literal.length >= SHORTEST_LITERAL)
    // One that holds another is replaced whole.
    .sort((a, b) => b.length - a.length)
    .map((literal) => RegExp.escape(literal));
  const matcher = known.length > 0 ? new RegExp(known.join("|"), "g") : undefined;
  return (text) => {
    let redacted = matcher ? text.replace(matcher, REDACTED) : text;
    for (const { pattern } of SECRET_PATTERNS) redacted = redacted.replace(pattern, REDACTED);
    for (const pattern of LABELLED_SECRET_PATTERNS) redacted = redacted.replace(pattern, `$1$2$3${REDACTED}$3`);
    return redacted;
  };
}

export const defaultLogRedactor = createLogRedactor();

const URL_MARK = "[redacted:url_token]";
const SECRET_URL_PARAMETERS = [
  "access_key",
  "access_token",
  "api_key",
  "apikey",
  "app_secret",
  "appsecret",
  "appsecret_proof",
  "auth",
  "auth_token",
  "client_secret",
  "code",
  "id_token",
  "key",
  "password",
  "refresh_token",
  "secret",
  "session",
  "sig",
  "sign",
  "signature",
  "token",
  "x-amz-credential",
  "x-amz-security-token",
  "x-amz-signature",
];

/** The address without the values of its secret parameters. What is no address, or has none, stays as it is. */
export function redactUrl(url: string): string {
  if (!URL.canParse(url)) return url;
  const address = new URL(url);
  const secret = [...new Set(address.searchParams.keys())].filter((name) =>
    SECRET_URL_PARAMETERS.includes(name.toLowerCase()),
  );
  if (secret.length === 0) return url;
  for (const name of secret) address.searchParams.set(name, URL_MARK);
  return address.href.replaceAll(/%5Bredacted%3Aurl_token%5D/gi, URL_MARK);
}

/** Where a text goes: to a model as the result of a tool, to people on a card, or to a person as an answer. */
export type OutboundChannel = "tool_result" | "card_payload" | "answer";

/** Every channel hides the same secrets and sensitive values. */
export function redactOutboundText(_channel: OutboundChannel, text: string): string {
  return scrubInbound(text).text;
}

/** The value with every text in it redacted, the keys included. */
export function redactOutbound(channel: OutboundChannel, value: JsonValue): JsonValue {
  if (typeof value === "string") return redactOutboundText(channel, value);
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map((entry) => redactOutbound(channel, entry));
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      redactOutboundText(channel, key),
      member === undefined ? undefined : redactOutbound(channel, member),
    ]),
  );
}

/** It starts only where a word does, so that a long word without an "@" is read once. */
const EMAIL_ADDRESS = /(?<![\w.%+-])[\w.%+-]+(?:@|%40)[a-z\d-]+(?:\.[a-z\d-]+)*\.[a-z]{2,}/gi;

/** For logs and diagnostics, which must name nobody. */
export function scrubEmailAddresses(text: string): string {
  return text.replace(EMAIL_ADDRESS, "<email>");
}
