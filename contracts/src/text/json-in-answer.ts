import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import type { JsonObject, JsonValue } from "../json.ts";
import { textOf } from "./lenient.ts";

const FENCE = "```";
const BEGINS_LIKE_JSON = /^\s*[[{"\dtfn-]/;

/**
 * The JSON that a model put into its answer: all of the answer, else its code fence, else the stretch from the first
 * opening bracket to the last closing one of its kind. Nothing when none of them parses.
 */
export function jsonInAnswer(written: string): JsonValue | undefined {
  const answer = textOf(written);
  const stretches = [bracketed(answer, "{", "}"), bracketed(answer, "[", "]")].sort((a, b) => a.start - b.start);
  for (const candidate of [answer, fenced(answer), ...stretches.map(({ text }) => text)]) {
    // A parse that fails costs a stack trace, and every fenced tool result comes through here.
    if (!BEGINS_LIKE_JSON.test(candidate)) continue;
    try {
      return JSON.parse(candidate) as JsonValue;
    } catch {
      // Prose stands around it, or it isn't JSON at all: the next candidate is narrower.
    }
  }
  return undefined;
}

/** The same where only an object will do. One that stands inside a list is found too. */
export function jsonObjectInAnswer(written: string): JsonObject | undefined {
  const found = jsonInAnswer(written);
  const object = isRecord(found) ? found : jsonInAnswer(bracketed(textOf(written), "{", "}").text);
  return isRecord(object) ? (object as JsonObject) : undefined;
}

function fenced(answer: string): string {
  const [, inside = ""] = answer.split(FENCE, 2);
  return inside.replace(/^json\w*/i, "");
}

function bracketed(answer: string, opening: string, closing: string): { start: number; text: string } {
  const start = answer.indexOf(opening);
  return { start, text: start < 0 ? "" : answer.slice(start, answer.lastIndexOf(closing) + 1) };
}
