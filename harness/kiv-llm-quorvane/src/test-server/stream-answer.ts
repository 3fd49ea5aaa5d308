/*
 * Writes a scripted answer as server-sent events: headers, comment lines, content events as they
 * become ready, and then the chosen ending.
 */
import type { ServerResponse } from "node:http";
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";
import { jsonText } from "../json-text.ts";
import { contentEvents, endEvents } from "./answer-events.ts";
import type { ModelAnswer } from "./server-answer.ts";

/** Sends an answer as the event stream of the API, and ends it as the answer says. */
export async function streamAnswer(
  answer: ModelAnswer,
  model: JsonValue | undefined,
  response: ServerResponse,
): Promise<void> {
  const { comments = 0, end = "whole" } = answer;
  const send = (event: JsonObject): boolean =>
    response.write(`event: ${jsonText(event.type)}\ndata: ${JSON.stringify(event)}\n\n`);
  response.writeHead(200, { "content-type": "text/event-stream" });
  // The client sees the status now, even if the first words of the answer are still awaited.
  response.flushHeaders();
  for (let count = 0; count < comments; count += 1) response.write(": still there\n\n");
  for await (const event of contentEvents(answer, model)) {
    // The client may have left while the next event was awaited.
    if (response.destroyed) return;
    send(event);
  }
  // The response stays open here, without end marks.
  if (end === "stall") return;
  if (end === "whole") endEvents(answer).forEach(send);
  if (end === "reset") response.destroy();
  else response.end();
}
