import { NETWORK_CODES } from "./failures.ts";

export interface LoginLine {
  /** To be opened by the person. */
  url?: string;
  /** To be compared there. */
  code?: string;
  /** The tool has opened it in a browser itself. */
  opened?: true;
  /** It does nothing before somebody presses a key. */
  pressKey?: true;
}

export type LoginFailure = "denied" | "expired" | "network" | "failed";

export const ASKS_FOR_KEY = /press any key/i;

/** What a line says to the person who is signing in. */
export function parseLoginLine(line: string): LoginLine {
  const url = withoutEnding(/https:\/\/[^\s"'<>]+/.exec(line)?.[0] ?? "", ").,;");
  const code = /verification code:?\s*([a-z\d]{3,}(?:-[a-z\d]{3,})*)/i.exec(line)?.[1];
  return {
    ...(url && { url }),
    ...(code && { code }),
    ...(/^\s*opened link/i.test(line) && { opened: true }),
    ...(ASKS_FOR_KEY.test(line) && { pressKey: true }),
  };
}

export function loginFailure(lines: readonly string[]): LoginFailure {
  const text = lines.join("\n");
  if (/access denied/i.test(text)) return "denied";
  if (/expired/i.test(text)) return "expired";
  const isNetwork = NETWORK_CODES.some((code) => text.includes(code)) || /network|fetch failed|getaddrinfo/i.test(text);
  return isNetwork ? "network" : "failed";
}

/** A link without the marks of the sentence that it stands in. */
export function withoutEnding(link: string, marks: string): string {
  let end = link.length;
  while (end > 0 && marks.includes(link.charAt(end - 1))) end--;
  return link.slice(0, end);
}
