import type { JsonValue } from "@quorvane-ai/kiv-util-values";

/** The arguments of a tool call as far as their text can be read: none for an empty text, else the text itself. */
export function parseArguments(raw: string): JsonValue {
  if (raw === "") return {};
  try {
    return JSON.parse(raw, refuseInfinity) as JsonValue;
  } catch {
    // The text was cut short, or the model wrote no JSON.
    return raw;
  }
}

/** Numbers such as 1e999 are JSON, but no number can hold them. */
function refuseInfinity(_key: string, value: unknown): unknown {
  if (value === Infinity || value === -Infinity) throw new RangeError("the number is out of range");
  return value;
}
