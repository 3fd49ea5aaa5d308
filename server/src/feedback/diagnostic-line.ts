import { type SanitizedClientError, scrubClientText } from "@plenvaro/api/client-errors";
import { defaultLogRedactor, maskSensitive, scrubSecrets } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";

const FEEDBACK_ERROR_LINE_MAX = 400;
// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]+/g;
/** What an error quotes may be a customer's words. An apostrophe in a word opens nothing. */
const QUOTED = /"(?:[^"\\]|\\.)*"|(?<!\w)'(?:[^'\\]|\\.)*'|`[^`]*`|“[^“”]*”|「[^「」]*」|『[^『』]*』/g;

/** A line of the error log, fit to leave this machine. */
export function scrubDiagnosticLine(line: string, redact = defaultLogRedactor): string {
  const withoutSecrets = scrubSecrets(redact(line.replace(CONTROL_CHARACTERS, " "))).text;
  const unquoted = maskSensitive(withoutSecrets).text.replace(QUOTED, "«…»");
  const text = scrubClientText(unquoted).replace(/\s+/g, " ").trim();
  return text.length <= FEEDBACK_ERROR_LINE_MAX ? text : `${cutText(text, FEEDBACK_ERROR_LINE_MAX - 1)}…`;
}

export function formatClientErrorLine(
  entry: Pick<SanitizedClientError, "name" | "message"> & Partial<SanitizedClientError>,
) {
  const { name, message, kind, route, scope, app_version: app, user_agent: ua, stack } = entry;
  const given = Object.entries({ kind, route, scope, app, ua, stack }).filter(([, value]) => value);
  return `[client-error] ${name}: ${message} ${given.map(([key, value]) => `${key}=${JSON.stringify(value)}`).join(" ")}`;
}
