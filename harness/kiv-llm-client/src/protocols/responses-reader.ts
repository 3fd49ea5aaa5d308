/*
 * Translates the events of a Responses stream into calls on an AnswerDraft, keyed by each item's
 * output index. An item is started when announced, grows by deltas, and is ended with the full
 * text from its done event. Two things are remembered between events: which items are open, and
 * whether a refusal was seen. The closing event sets the usage and finishes the draft, while a
 * failure is returned to the caller.
 */
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";
import type { AnswerDraft, Usage } from "../answer.ts";
import { countOf, objectOf, objectsOf, textOf } from "../json-members.ts";
import type { StreamedFailure } from "../protocol.ts";
import { splitUsage, streamedFailure } from "./openai-common.ts";

/**
 * These events share one shape, with the new text in delta, so a single branch can append them
 * all.
 */
const DELTAS = new Set<JsonValue | undefined>([
  "response.output_text.delta",
  "response.refusal.delta",
  "response.reasoning_summary_text.delta",
  "response.reasoning_text.delta",
  "response.function_call_arguments.delta",
]);

const PARAGRAPH_BREAK = "\n\n";

export function responsesReader(draft: AnswerDraft): (event: JsonObject) => StreamedFailure | undefined {
  // Holds the keys announced and not yet done. Deleting a key also tells whether it was there,
  // which decides if the done event must start the item itself.
  const started = new Set<unknown>();
  let hasRefused = false;
  return (event) => {
    const { type, output_index: key } = event;
    if (DELTAS.has(type)) {
      draft.append(key, textOf(event.delta));
    } else if (type === "response.reasoning_summary_part.added" && countOf(event.summary_index) > 0) {
      // The part with index 0 gets no break. Parts "A" and "B" stream as "A\n\nB", the same text
      // that endItem joins at the end.
      draft.append(key, PARAGRAPH_BREAK);
    } else if (type === "response.output_item.added") {
      started.add(key);
      startItem(draft, key, objectOf(event.item));
    } else if (type === "response.output_item.done") {
      const item = objectOf(event.item);
      // A short item may come whole, without having been announced.
      if (!started.delete(key)) startItem(draft, key, item);
      // Once true it stays true, since the refusal is seen in an item but reported when the whole
      // response closes.
      hasRefused ||= objectsOf(item.content).some((part) => part.type === "refusal");
      endItem(draft, key, item);
    } else if (type === "response.completed" || type === "response.incomplete") {
      const response = objectOf(event.response);
      draft.usage = usageOf(objectOf(response.usage));
      // A refusal wins over a cut: an incomplete response stopped by the content filter finishes
      // as "refusal", not "length".
      const isRefused = hasRefused || objectOf(response.incomplete_details).reason === "content_filter";
      if (isRefused) draft.finish("refusal");
      else draft.finish(type === "response.incomplete" ? "length" : undefined);
    } else if (type === "response.failed" || type === "error") {
      // The error may sit in the response, under error, or be the event itself, and is looked for
      // in that order.
      return streamedFailure(objectOf(objectOf(event.response).error ?? event.error ?? event));
    }
    return undefined;
  };
}

function startItem(draft: AnswerDraft, key: unknown, item: JsonObject): void {
  if (item.type === "message") draft.start(key, { type: "text", text: "" });
  if (item.type === "reasoning") draft.start(key, { type: "thinking", thinking: "" });
  if (item.type === "function_call") {
    draft.start(key, { type: "tool-call", id: textOf(item.call_id), name: textOf(item.name), arguments: "" });
  }
}

function endItem(draft: AnswerDraft, key: unknown, item: JsonObject): void {
  const wordsOf = (parts: JsonValue | undefined): string[] =>
    objectsOf(parts).map((part) => textOf(part.text ?? part.refusal));
  if (item.type === "reasoning") {
    const { id, encrypted_content } = item;
    // The id and the sealed content are kept together as JSON, because answerItems in responses.ts
    // parses the signature to rebuild the reasoning item.
    if (typeof encrypted_content === "string") draft.sign(key, JSON.stringify({ id, encrypted_content }));
    draft.end(key, wordsOf(item.summary).join(PARAGRAPH_BREAK));
  } else {
    draft.end(key, item.type === "function_call" ? textOf(item.arguments) : wordsOf(item.content).join(""));
  }
}

function usageOf(usage: JsonObject): Usage {
  return splitUsage(countOf(usage.input_tokens), usage.input_tokens_details, countOf(usage.output_tokens));
}
