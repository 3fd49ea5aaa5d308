import { isRecord } from "@quorvane-ai/kiv-util-values";
import { WebError } from "@quorvane-ai/kiv-web";

/** The JSON-RPC answer to the request with `id`. An MCP server sends it as an event stream or as plain JSON. */
export function readEnvelope(text: string, id: number): unknown {
  const isAnswer = (message: unknown): boolean => isRecord(message) && message.id === id && !("method" in message);
  // Notifications may come before the answer, and then the events don't parse as one.
  const streamed =
    parsed(dataOf(text)) ??
    text
      .split(/\r?\n\r?\n/)
      .map(dataOf)
      .map(parsed)
      .find(isAnswer);
  if (streamed !== undefined) return streamed;
  const whole = parsed(text);
  if (whole === undefined) throw new WebError("MCP: failed to parse response envelope", "WEB_PROVIDER_ERROR");
  return Array.isArray(whole) ? (whole.find(isAnswer) ?? whole[0]) : whole;
}

/** Nothing for a text that is no JSON. */
export function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function dataOf(events: string): string {
  const lines = events.trim().split("\n");
  return lines.map((line) => (line.startsWith("data:") ? line.slice("data:".length).trim() : "")).join("");
}
