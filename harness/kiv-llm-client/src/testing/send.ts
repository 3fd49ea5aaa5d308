/*
 * Writes scripted answers to a test response: JSON at once, raw text piece by piece, and a wire's
 * document or event stream. The last two share one ending, which closes the connection, breaks it
 * or leaves it open as the script says.
 */
import type { ServerResponse } from "node:http";
import { piecesOf } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { JsonAnswer, Reply, Words } from "./script.ts";
import type { AnswerStream, Frame } from "./wire.ts";

const JSON_TYPE = { "content-type": "application/json" };
const STREAM_TYPE = { "content-type": "text/event-stream" };

export function sendJson(response: ServerResponse, { json, status = 200, headers }: JsonAnswer): void {
  response.writeHead(status, { ...JSON_TYPE, ...headers }).end(JSON.stringify(json));
}

export async function sendRaw(response: ServerResponse, raw: Words): Promise<void> {
  response.writeHead(200, STREAM_TYPE);
  for await (const piece of piecesOf(raw)) response.write(piece);
  response.end();
}

/** A document that doesn't end as a whole stops in its middle. */
export function sendDocument(response: ServerResponse, document: JsonObject, { end = "whole" }: Reply): void {
  const text = JSON.stringify(document);
  // Slicing drops the fraction, so a text of 7 characters is cut to 3.
  response.writeHead(200, JSON_TYPE).write(end === "whole" ? text : text.slice(0, text.length / 2));
  finish(response, end);
}

export async function sendStream(
  response: ServerResponse,
  stream: AnswerStream,
  { end = "whole" }: Reply,
): Promise<void> {
  // The headers leave at once, so a client sees the status while the first frame is still held
  // back.
  response.writeHead(200, STREAM_TYPE).flushHeaders();
  for await (const frame of stream.content) {
    if (response.destroyed) return;
    response.write(frameText(frame));
  }
  // The end marks belong to "whole" alone. A "cut" gets neither these nor an error event, yet its
  // response closes normally.
  if (end === "whole") response.write(stream.ending().map(frameText).join(""));
  if (end === "error") response.write(frameText(stream.error));
  finish(response, end);
}

function finish(response: ServerResponse, end: NonNullable<Reply["end"]>): void {
  // What was written must leave before the connection breaks.
  if (end === "reset") response.write(" ", () => response.destroy());
  else if (end !== "stall") response.end();
}

/**
 * An object with a string type gets an event line, so {"type":"x"} goes out as "event: x" followed
 * by its data. A string is sent as it is.
 */
function frameText(frame: Frame): string {
  if (typeof frame === "string") return `data: ${frame}\n\n`;
  return `${typeof frame.type === "string" ? `event: ${frame.type}\n` : ""}data: ${JSON.stringify(frame)}\n\n`;
}
