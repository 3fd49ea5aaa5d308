import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from "node:http";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { wholeMessage } from "./answer-events.ts";
import { failure, FileShelf, type JsonAnswer } from "./file-shelf.ts";
import { LoopbackServer } from "./loopback-server.ts";
import { requestFault } from "./request-check.ts";
import { seenRequest, type SeenRequest } from "./seen-request.ts";
import { type ModelAnswer, piecesOf, type ServerAnswer } from "./server-answer.ts";
import { streamAnswer } from "./stream-answer.ts";

/** What happens on one model call. */
export type ScriptEntry = ServerAnswer | ((request: SeenRequest) => ServerAnswer | Promise<ServerAnswer>);

export interface ModelServerOptions {
  /** One entry a call, in order. */
  readonly answers?: readonly ScriptEntry[];
  /** Answers the calls for which the script has no entry. Without it they are refused. */
  readonly otherwise?: ScriptEntry;
  /** The rows of the model listing. */
  readonly models?: readonly JsonObject[];
}

const BASE_PATH = "/v1";

/**
 * A model API on this machine, for tests. It plays its script, and refuses what the real one refuses: a wrong key, a
 * conversation whose roles don't alternate, a tool call without its result.
 */
export async function startModelServer(options: ModelServerOptions = {}): Promise<ModelServer> {
  const server = new ModelServer(options);
  await server.listen();
  return server;
}

export class ModelServer extends LoopbackServer<SeenRequest> {
  /** The credentials that it takes. */
  readonly apiKey = "model-server-key";
  readonly accountToken = "model-server-token";
  /** What is left of the script. More can be added at any time. */
  readonly answers: ScriptEntry[];
  models: readonly JsonObject[];
  /** The other requests: for the listing and for files. */
  readonly otherRequests: SeenRequest[] = [];
  readonly files = new FileShelf();
  private readonly otherwise: ScriptEntry;
  private toolUses = 0;

  constructor({ answers = [], otherwise, models = [] }: ModelServerOptions) {
    super();
    this.answers = [...answers];
    this.models = models;
    this.otherwise = otherwise ?? { status: 400, message: "the script has no answer to this request" };
  }

  get baseURL(): string {
    return `${this.origin}${BASE_PATH}`;
  }

  /** With these variables a harness uses this server. */
  get environment(): Record<string, string> {
    return { QUORVANE_BASE_URL: this.baseURL, QUORVANE_API_KEY: this.apiKey };
  }

  protected async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const seen = await seenRequest(request, response, BASE_PATH);
    const isModelCall = seen.method === "POST" && seen.path === "/messages";
    if (isModelCall) this.record(seen);
    else this.otherRequests.push(seen);

    if (!this.isAuthorized(seen.headers)) {
      sendJson(response, failure(401, "authentication_error", "invalid x-api-key"));
    } else if (isModelCall) {
      await this.answer(seen, response);
    } else if (seen.path === "/models") {
      sendJson(response, [200, { data: [...this.models] }]);
    } else if (seen.path.startsWith("/files")) {
      sendJson(response, await this.files.handle(seen));
    } else {
      sendJson(response, failure(404, "not_found_error", `nothing is at ${seen.path}`));
    }
  }

  private isAuthorized(headers: IncomingHttpHeaders): boolean {
    const token = headers["x-kiv-auth-token"];
    if (token !== undefined) return token === this.accountToken && headers["x-api-key"] === undefined;
    return headers["x-api-key"] === this.apiKey && headers.authorization === `Bearer ${this.apiKey}`;
  }

  private async answer(request: SeenRequest, response: ServerResponse): Promise<void> {
    const { headers, body } = request;
    const fault =
      headers["anthropic-version"] === undefined
        ? "anthropic-version: header is required"
        : requestFault(body, (id) => this.files.has(id));
    if (fault !== undefined) {
      sendJson(response, failure(400, "invalid_request_error", fault));
      return;
    }
    const entry = this.answers.shift() ?? this.otherwise;
    const answer = typeof entry === "function" ? await entry(request) : entry;
    if ("status" in answer) {
      const { status, type = "invalid_request_error", message } = answer;
      sendJson(response, failure(status, type, message), answer.headers);
    } else if ("redirect" in answer) {
      response.writeHead(307, { location: answer.redirect }).end();
    } else if ("raw" in answer) {
      response.writeHead(200, { "content-type": "text/event-stream" });
      for await (const piece of piecesOf(answer.raw)) response.write(piece);
      response.end();
    } else if (body.stream === true) {
      await streamAnswer(this.withToolUseIds(answer), body.model, response);
    } else {
      sendJson(response, [200, await wholeMessage(this.withToolUseIds(answer), body.model)]);
    }
  }

  private withToolUseIds(answer: ModelAnswer): ModelAnswer {
    const toolCalls = answer.toolCalls?.map((call) => {
      this.toolUses += 1;
      return { id: `toolu_${this.toolUses}`, ...call };
    });
    return toolCalls === undefined ? answer : { ...answer, toolCalls };
  }
}

function sendJson(
  response: ServerResponse,
  [status, body]: JsonAnswer,
  headers: Readonly<Record<string, string>> = {},
): void {
  response.writeHead(status, { "content-type": "application/json", ...headers }).end(JSON.stringify(body));
}
