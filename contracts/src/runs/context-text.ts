import { cutText } from "../text/cut-text.ts";

const LONGEST_JSON = 4_000;

/** The text of a context item's content: its own words where it has any, else the beginning of its JSON. */
export function contextTextOf(content: unknown): string {
  if (typeof content === "string") return content;
  if (typeof content !== "object" || content === null) return "";
  const { text, body } = content as { text?: unknown; body?: unknown };
  if (typeof text === "string") return text;
  if (typeof body === "string") return body;
  try {
    return cutText(JSON.stringify(content), LONGEST_JSON);
  } catch {
    // It holds a cycle, or is nested too deeply to have a text.
    return "";
  }
}
