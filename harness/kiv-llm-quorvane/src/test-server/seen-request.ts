import { once } from "node:events";
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from "node:http";
import { isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { jsonText } from "../json-text.ts";

export interface SeenMessage {
  readonly role: string;
  /** A plain text counts as one text block. */
  readonly content: readonly JsonObject[];
}

/** A request that reached the model server. */
export interface SeenRequest {
  readonly method: string;
  /** Below the base URL: "/messages", "/models" or "/files…". */
  readonly path: string;
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  readonly content: Buffer<ArrayBuffer>;
  /** The content as JSON. Empty when it is none. */
  readonly body: JsonObject;
  /** The conversation that a model call brought. */
  readonly messages: readonly SeenMessage[];
  /** Settles when the answer is over: whether it went out as a whole, or the client left before. */
  readonly answered: Promise<boolean>;
}

export async function seenRequest(
  request: IncomingMessage,
  response: ServerResponse,
  basePath: string,
): Promise<SeenRequest> {
  const answered = once(response, "close").then(() => response.writableFinished);
  const url = new URL(request.url ?? "/", "http://localhost");
  const content = Buffer.concat(await request.toArray());
  const isJson = request.headers["content-type"] === "application/json" && content.length > 0;
  const body = isJson ? (JSON.parse(content.toString()) as JsonObject) : {};
  return {
    method: request.method ?? "",
    path: url.pathname.startsWith(basePath) ? url.pathname.slice(basePath.length) : url.pathname,
    query: url.searchParams,
    headers: request.headers,
    content,
    body,
    messages: Array.isArray(body.messages) ? body.messages.filter(isJsonObject).map(seenMessage) : [],
    answered,
  };
}

function seenMessage({ role, content }: JsonObject): SeenMessage {
  const blocks = Array.isArray(content) ? content.filter(isJsonObject) : [{ type: "text", text: jsonText(content) }];
  return { role: jsonText(role), content: blocks };
}
