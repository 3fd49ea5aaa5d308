import type { IncomingMessage, ServerResponse } from "node:http";
import {
  check,
  LoopbackServer,
  RequestFault,
  type SeenRequest,
  seenRequest,
} from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { ProtocolId } from "../model.ts";
import type { ModelAnswer, ModelRefusal, Reply, ServerAnswer } from "./script.ts";
import { sendDocument, sendJson, sendRaw, sendStream } from "./send.ts";
import { SubscriptionAccount } from "./subscription-account.ts";
import { type ModelCall, OPENAI_MANNERS, type Wire } from "./wire.ts";
import { chat } from "./wires/chat.ts";
import { decision } from "./wires/decision.ts";
import { embeddings } from "./wires/embeddings.ts";
import { geminiContent } from "./wires/gemini.ts";
import { imageEdit, imageGeneration } from "./wires/images.ts";
import { messages } from "./wires/messages.ts";
import { azure, responses, subscription } from "./wires/responses.ts";
import { transcription } from "./wires/transcription.ts";

/** What happens on one model call. */
export type ScriptEntry = ServerAnswer | ((call: ModelCall) => ServerAnswer | Promise<ServerAnswer>);

export interface ModelServerOptions {
  /** One entry a call, in order, whatever its wire. A call that is refused as faulty takes none. */
  readonly answers?: readonly ScriptEntry[];
  /** Answers the calls for which the script has no entry. Without it a conversation is refused. */
  readonly otherwise?: ScriptEntry;
  /** The listed models: ids, or whole rows. */
  readonly models?: readonly (string | JsonObject)[];
  readonly apiKey?: string;
}

const WIRES: readonly Wire[] = [
  chat,
  messages,
  responses,
  azure,
  subscription,
  geminiContent,
  embeddings,
  transcription,
  imageGeneration,
  imageEdit,
  decision,
];

const BASE_PATHS: Readonly<Record<ProtocolId, string>> = {
  "anthropic-messages": "",
  "openai-completions": "/v1",
  "openai-responses": "/v1",
  "azure-openai-responses": "/openai/v1",
  "openai-codex-responses": "/backend-api",
  "google-generative-ai": "/v1beta",
};

const LISTING_WIRES = new Map([
  ["/openai/v1/models", azure],
  ["/backend-api/codex/models", subscription],
  ["/v1beta/models", geminiContent],
]);

/** As `JSON.stringify` writes one at the end of a text, where a cut leaves it. */
const HALF_CHARACTER = /[^\\]\\ud[89ab][\da-f]{2}"/;

const NO_ANSWER: ModelRefusal = { status: 400, message: "the script has no answer to this request" };

/**
 * The model APIs of other providers on this machine, for tests. It plays one script on every wire, and refuses what
 * the real ones refuse: a wrong key, an unknown member, a tool result without its call, thinking without its signature.
 */
export async function startModelServer(options: ModelServerOptions = {}): Promise<ModelServer> {
  const server = new ModelServer(options);
  await server.listen();
  return server;
}

export class ModelServer extends LoopbackServer<ModelCall> {
  /** The key that it takes. A wrong one is echoed in the refusal, as some providers do. */
  apiKey: string;
  /** What is left of the script. More can be added at any time. */
  readonly answers: ScriptEntry[];
  otherwise: ScriptEntry | undefined;
  models: readonly (string | JsonObject)[];
  /** The requests that are no model calls: listings and the sign-in. */
  readonly otherRequests: SeenRequest[] = [];
  readonly account = new SubscriptionAccount(() => this.origin);
  private toolUses = 0;

  constructor({ answers = [], otherwise, models = [], apiKey = "sk-local-model-server-key" }: ModelServerOptions) {
    super();
    this.answers = [...answers];
    this.otherwise = otherwise;
    this.models = models;
    this.apiKey = apiKey;
  }

  /** For clients of OpenAI's wires. Anthropic's and Google's add their version themselves, and take `origin`. */
  get baseURL(): string {
    return `${this.origin}/v1`;
  }

  /** The base URL of a model that is asked here on this protocol. */
  baseUrlOf(api: ProtocolId): string {
    return this.origin + BASE_PATHS[api];
  }

  /** A key that this protocol's endpoint takes. */
  keyOf(api: ProtocolId): string {
    return api === "openai-codex-responses" ? this.account.grant().access : this.apiKey;
  }

  protected async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const raw = await seenRequest(request, response, "");
    const seen = { ...raw, path: raw.path.replace(/^\/v1(?=\/)/, "") };
    const wire = seen.method === "POST" ? WIRES.find((known) => known.path.test(seen.path)) : undefined;
    if (wire === undefined) {
      this.otherRequests.push(seen);
      this.serveOther(seen, response);
      return;
    }
    const call = { ...seen, wire: wire.name, form: await formOf(seen) };
    this.record(call);
    const answer = this.keyRefusal(wire, call) ?? faultOf(wire, call) ?? (await this.nextAnswer(wire, call));
    await this.send(answer, wire, call, response);
  }

  private serveOther(request: SeenRequest, response: ServerResponse): void {
    const { path } = request;
    const listed = path === "/models" ? wireOfClient(request) : LISTING_WIRES.get(path);
    if (path.startsWith("/oauth/")) {
      sendJson(response, this.account.serve(request));
    } else if (listed !== undefined) {
      this.list(listed, request, response);
    } else {
      refuse(response, OPENAI_MANNERS, { status: 404, type: "not_found_error", message: `nothing is at ${path}` });
    }
  }

  private list(wire: Wire, request: SeenRequest, response: ServerResponse): void {
    const refusal = this.keyRefusal(wire, request);
    if (refusal !== undefined) refuse(response, wire, refusal);
    else sendJson(response, { json: listing(wire, this.models) });
  }

  private keyRefusal(wire: Wire, request: SeenRequest): ModelRefusal | undefined {
    const key = wire.key(request);
    if (wire === subscription) return this.account.refusal(key, request.headers);
    if (key === this.apiKey) return undefined;
    return { status: 401, type: "authentication_error", message: `Incorrect API key provided: ${key ?? "none"}` };
  }

  private async nextAnswer(wire: Wire, call: ModelCall): Promise<ServerAnswer> {
    const entry = this.answers.shift() ?? this.otherwise ?? (wire.answersUnscripted ? {} : NO_ANSWER);
    return typeof entry === "function" ? entry(call) : entry;
  }

  private async send(answer: ServerAnswer, wire: Wire, call: ModelCall, response: ServerResponse): Promise<void> {
    if ("json" in answer) {
      sendJson(response, answer);
    } else if ("status" in answer) {
      refuse(response, wire, answer);
    } else if ("redirect" in answer) {
      response.writeHead(307, { location: answer.redirect }).end();
    } else if ("raw" in answer) {
      await sendRaw(response, answer.raw);
    } else if ((wire.wantsStream?.(call) ?? call.body.stream === true) && wire.stream !== undefined) {
      const reply = this.completed(answer);
      await sendStream(response, wire.stream(reply, call), reply);
    } else {
      const reply = this.completed(answer);
      sendDocument(response, await wire.whole(reply, call), reply);
    }
  }

  private completed(answer: ModelAnswer): Reply {
    const toolCalls = (answer.toolCalls ?? []).map((call) => {
      this.toolUses += 1;
      return { ...call, id: call.id ?? `call_${this.toolUses}` };
    });
    return { ...answer, toolCalls, usage: { input: 10, output: 5, cached: 0, cacheWrite: 0, ...answer.usage } };
  }
}

/** Three providers list their models at the same path. */
function wireOfClient({ headers }: SeenRequest): Wire {
  if (headers["anthropic-version"] !== undefined) return messages;
  return headers["x-goog-api-key"] === undefined ? chat : geminiContent;
}

function refuse(response: ServerResponse, wire: Pick<Wire, "errorBody">, refusal: ModelRefusal): void {
  sendJson(response, { ...refusal, json: wire.errorBody(refusal) });
}

function faultOf(wire: Wire, call: ModelCall): ModelRefusal | undefined {
  try {
    check(!HALF_CHARACTER.test(call.content.toString()), "The request body is not valid JSON: unpaired surrogate");
    wire.check(call);
    return undefined;
  } catch (fault) {
    if (fault instanceof RequestFault) return { status: 400, message: fault.message };
    throw fault;
  }
}

async function formOf({ headers, content }: SeenRequest): Promise<FormData> {
  const type = headers["content-type"] ?? "";
  if (!type.startsWith("multipart/form-data")) return new FormData();
  return new Response(content, { headers: { "content-type": type } }).formData();
}

function listing(wire: Wire, models: readonly (string | JsonObject)[]): JsonObject {
  const rows = (rowOf: (id: string) => JsonObject): JsonObject[] =>
    models.map((model) => (typeof model === "string" ? rowOf(model) : model));
  if (wire === subscription) return { models: rows((slug) => ({ slug, display_name: slug, visibility: "list" })) };
  if (wire === geminiContent) {
    const supportedGenerationMethods = ["generateContent"];
    return { models: rows((id) => ({ name: `models/${id}`, displayName: id, supportedGenerationMethods })) };
  }
  if (wire === messages) return { data: rows((id) => ({ type: "model", id, display_name: id })), has_more: false };
  return { object: "list", data: rows((id) => ({ id, object: "model", created: 0, owned_by: "local" })) };
}
