import { createHash } from "node:crypto";
import { check, type SeenRequest } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";
import type { ModelRefusal, Reply } from "./script.ts";

export type WireName =
  | "chat"
  | "messages"
  | "responses"
  | "azure"
  | "subscription"
  | "gemini"
  | "embeddings"
  | "transcription"
  | "image-generation"
  | "image-edit"
  | "decision";

/** A request for a model's work. `answered` tells whether the client stayed to the end. */
export interface ModelCall extends SeenRequest {
  readonly wire: WireName;
  /** The fields of a multipart request. Empty for any other. */
  readonly form: FormData;
}

/** One event of a stream. An object with a `type` goes out under that name. */
export type Frame = JsonObject | string;

export interface AnswerStream {
  readonly content: AsyncIterable<Frame>;
  /** The end marks. Asked for after the content. */
  readonly ending: () => readonly Frame[];
  readonly error: Frame;
}

/** One endpoint, as its provider runs it. */
export interface Wire {
  readonly name: WireName;
  /** Below "/v1", or from the root when it lies elsewhere. */
  readonly path: RegExp;
  /** Whether it has an answer of its own when the script has none. */
  readonly answersUnscripted?: boolean;
  /** The key that the request brought, if it stands where this provider looks for it. */
  key(request: SeenRequest): string | undefined;
  errorBody(refusal: ModelRefusal): JsonObject;
  /** Throws a `RequestFault` for what the real endpoint refuses. */
  check(call: ModelCall): void;
  whole(reply: Reply, call: ModelCall): Promise<JsonObject> | JsonObject;
  /** By default a request asks for a stream with `stream: true`. */
  wantsStream?(call: ModelCall): boolean;
  stream?(reply: Reply, call: ModelCall): AnswerStream;
}

/** How OpenAI's endpoints, and those that follow them, take keys and word errors. */
export const OPENAI_MANNERS: Pick<Wire, "key" | "errorBody"> = {
  key: ({ headers }) => /^Bearer (.+)$/.exec(headers.authorization ?? "")?.[1],
  errorBody: ({ type = "invalid_request_error", message }) => ({ error: { message, type, param: null, code: type } }),
};

export const TOOL_NAME = /^[\w-]{1,64}$/;
export const IMAGE_URL = /^(?:data:image\/(?:png|jpeg|webp|gif);base64,.|https?:\/\/)/;

/** `known` lists the members with blanks between them. */
export function checkMembers(value: JsonObject, known: string, place: string): void {
  const names = known.split(/\s+/);
  const strange = Object.keys(value).find((name) => !names.includes(name));
  check(strange === undefined, `${place}: unknown member '${strange}'`);
}

export function requiredText(value: JsonValue | File | undefined, place: string): string {
  check(typeof value === "string" && value !== "", `${place}: a non-empty string is required`);
  return value as string;
}

/** Stands in for a signature: only who saw the same values comes to the same text. */
export function seal(...values: (JsonValue | undefined)[]): string {
  return createHash("sha256").update(JSON.stringify(values)).digest("hex").slice(0, 24);
}
