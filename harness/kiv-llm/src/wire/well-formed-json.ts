/** `JSON.stringify` escapes a surrogate only when it is alone. Escaped backslashes are matched to step over them. */
const LONE_SURROGATE = /\\\\|\\ud[89a-f][\da-f]{2}/g;

/**
 * The JSON text of a request, with U+FFFD for each half of a character. Providers refuse half an emoji, as a model may
 * write or a cut tool result may end with, as invalid JSON: in every later request of the conversation too.
 */
export function wellFormedJson(body: unknown): string {
  const json = JSON.stringify(body);
  // Nearly every request has none, and a search for fixed text takes a fraction of the time.
  if (!json.includes("\\ud")) return json;
  return json.replaceAll(LONE_SURROGATE, (escape) => (escape === "\\\\" ? escape : "\uFFFD"));
}
