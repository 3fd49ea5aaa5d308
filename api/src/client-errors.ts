import { scrubEmailAddresses } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";

const KINDS = ["error", "unhandledrejection", "render", "chunk_load"] as const;
const STACK_LINES = 12;
const LONGEST = { stack: 2_000, name: 80, message: 500, route: 200, short: 60, userAgent: 200 };

const URL_WITH_SCHEME = /\b(?:https?|wss?|file):\/\/[^\s)"']*/gi;
const POSITION_SUFFIX = /(?::\d+){1,2}$/;
/** It ends at a colon, so a line and column after it stay. */
const BARE_QUERY = /(?<=[/\w.-])\?[^\s)"':]*/g;
const LONG_NUMBER = /\b\d{6,}\b/g;
const TOKEN = /(?<![\w-])[\w-]{32,}/g;
// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]+/g;

/** An error of the workstation, as the browser reports it. */
export interface ClientErrorReport {
  kind: string;
  name: string;
  message: string;
  stack?: string;
  /** The page of the workstation on which it happened. */
  route: string;
  scope?: string;
  app_version?: string;
}

/** Fit for one line of a log. */
export interface SanitizedClientError extends ClientErrorReport {
  kind: (typeof KINDS)[number] | "other";
  user_agent?: string;
}

/** Takes out what could name a customer or open an account: addresses, queries, long numbers and tokens. */
export function scrubClientText(text: string): string {
  const scrubbed = scrubEmailAddresses(text)
    .replace(URL_WITH_SCHEME, withoutQueryKeepingPosition)
    .replace(BARE_QUERY, "")
    .replace(LONG_NUMBER, "<num>")
    .replace(TOKEN, "<token>");
  return singleLine(scrubbed);
}

export function sanitizeClientError(report: ClientErrorReport, user_agent = ""): SanitizedClientError {
  const { scope, app_version } = report;
  const lines = (report.stack ?? "").split(/\r?\n/, STACK_LINES).map(scrubClientText);
  const stack = cutText(lines.filter((line) => line !== "").join(" | "), LONGEST.stack);
  const agent = cutLine(user_agent, LONGEST.userAgent);
  return {
    kind: KINDS.find((kind) => kind === report.kind) ?? "other",
    // Scrubbed before they are cut: the stump of a token would no longer be recognised.
    name: cutText(scrubClientText(report.name), LONGEST.name),
    message: cutText(scrubClientText(report.message), LONGEST.message),
    ...(stack !== "" && { stack }),
    route: cutLine(withoutQuery(report.route), LONGEST.route),
    ...(scope !== undefined && { scope: cutLine(scope, LONGEST.short) }),
    ...(app_version !== undefined && { app_version: cutLine(app_version, LONGEST.short) }),
    ...(agent !== "" && { user_agent: agent }),
  };
}

function withoutQueryKeepingPosition(url: string): string {
  const bare = withoutQuery(url);
  return bare + (POSITION_SUFFIX.exec(url.slice(bare.length))?.[0] ?? "");
}

export function withoutQuery(address: string): string {
  return address.split(/[?#]/, 1)[0] ?? "";
}

function singleLine(text: string): string {
  return text.replace(CONTROL_CHARACTERS, " ").trim();
}

function cutLine(text: string, longest: number): string {
  return cutText(singleLine(text), longest);
}
