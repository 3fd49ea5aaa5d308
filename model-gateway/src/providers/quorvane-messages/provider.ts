import type { JsonObject } from "@plenvaro/contracts";
import { cutText, jsonInAnswer } from "@plenvaro/contracts/text";
import { API_VERSION, type Credential, credentialHeaders, samplingFields } from "@quorvane-ai/kiv-llm-quorvane/api";
import { isJsonObject, waitFor } from "@quorvane-ai/kiv-util-values";
import type { ModelRef, ProviderCompletion, ProviderRequest } from "../../call.ts";
import { GatewayError, ProviderError } from "../../errors.ts";
import { QUORVANE_ACCOUNT_MODELS, type QuorvaneModelCatalog } from "../../listing/model-catalog.ts";
import type { ModelProvider } from "../../provider.ts";
import { sha256Hex } from "../../sha256.ts";
import { isQuorvaneQuotaFailure, quorvaneQuotaError } from "../../sources/quota-errors.ts";
import { callEndpoint, type EndpointOptions } from "../../wire/endpoint.ts";
import { toolNameMap } from "../../wire/tool-names.ts";
import { declaredTools } from "../declared-tools.ts";
import { completionOf, providerErrorDetail } from "./answer.ts";
import { forgetLostFiles, imageIdentity, requestImages, type UploadedImages, uploadImages } from "./images.ts";
import { toMessagesRequest } from "./request.ts";
import { memoryUploadIndex, type UploadIndex } from "./upload-index.ts";

export interface QuorvaneMessagesOptions {
  ref: ModelRef;
  /** The root below which "/messages" and "/files" lie. */
  baseUrl: string;
  /** Asked for every call. Nothing when the account is signed out or the key is gone. */
  credential: () => Credential | undefined | Promise<Credential | undefined>;
  catalog?: QuorvaneModelCatalog;
  fetch?: typeof fetch;
  /** The providers of one source may share it. */
  uploads?: UploadIndex;
  /** In milliseconds. */
  now?: () => number;
  /** For calls that name no effort. */
  defaultEffort?: () => string | undefined;
  /** Hears that the balance is used up, and with each answer that it isn't. */
  onBalance?: (exhausted: boolean) => void;
}

/** The wire needs a cap, also when the caller sets none. */
const DEFAULT_MAX_TOKENS = 32_000;

/** The maker's Messages wire. Each answer is read as one JSON document. */
export function quorvaneMessagesProvider(options: QuorvaneMessagesOptions): ModelProvider {
  const { ref, catalog } = options;
  const uploads = options.uploads ?? memoryUploadIndex();
  return {
    ref,
    supports_tool_choice: true,

    async complete(request) {
      const names = toolNameMap(request.tools);
      const answer = await answerTo(request, options, uploads);
      const completion = completionOf(answer, ref.model, names, request.bad_arguments_key);
      options.onBalance?.(false);
      announce(completion, request);
      return completion;
    },

    async listModels() {
      const view = await catalog?.view();
      if (view?.signedIn === false) return [];
      const offered = view && catalog ? catalog.resolve(view).offered : QUORVANE_ACCOUNT_MODELS;
      return offered.map(({ id }) => ({ id, owned_by: "quorvane" }));
    },
  };
}

/** An image whose file the provider has lost goes in the request itself, and is uploaded again by the next call. */
async function answerTo(
  request: ProviderRequest,
  options: QuorvaneMessagesOptions,
  index: UploadIndex,
): Promise<JsonObject> {
  const { baseUrl, fetch, now = Date.now } = options;
  const credential = await waitFor(Promise.resolve(options.credential()), request.signal);
  if (credential === undefined) {
    throw new GatewayError("unauthenticated", "还没登录 Quorvane 账号，也没有 API key。先登录或填上 key。");
  }
  const endpoint = { baseUrl, fetch, authHeaders: () => credentialHeaders(credential) };
  const shelf = { endpoint, scope: sha256Hex(JSON.stringify([baseUrl, credential])), index, now };
  const uploaded = await uploadImages(requestImages(request.messages), shelf, request.signal);
  for (;;) {
    let lost: string[] = [];
    const refusalOf = (status: number, body: string): GatewayError | undefined => {
      const answer = jsonInAnswer(body);
      lost = forgetLostFiles(uploaded, isJsonObject(answer) ? providerErrorDetail(answer).detail : body, index);
      if (!isQuorvaneQuotaFailure(status, body)) return undefined;
      options.onBalance?.(true);
      return quorvaneQuotaError(credential.kind === "account" ? "account" : "api_key", status);
    };
    try {
      return await post({ ...endpoint, refusalOf }, bodyOf(request, options, uploaded), request.signal);
    } catch (error) {
      if (lost.length === 0) throw error;
      for (const identity of lost) uploaded.delete(identity);
    }
  }
}

function post(endpoint: EndpointOptions, body: JsonObject, signal: AbortSignal | undefined): Promise<JsonObject> {
  const headers = { accept: "application/json", "anthropic-version": API_VERSION };
  return callEndpoint(endpoint, { path: "/messages", body, headers, signal }, async (response) => {
    const answer = await response.json();
    if (!isJsonObject(answer.error)) return answer;
    throw new ProviderError(`provider error: ${cutText(response.mask(providerErrorDetail(answer).detail), 200)}`);
  });
}

function bodyOf(request: ProviderRequest, options: QuorvaneMessagesOptions, uploaded: UploadedImages): JsonObject {
  const { model } = options.ref;
  const { tools, forcedTool } = declaredTools(request);
  const listedCap = options.catalog?.model(model)?.maxOutputTokens ?? Infinity;
  const maxTokens = request.max_output_tokens ?? Math.min(DEFAULT_MAX_TOKENS, listedCap);
  // A model that has to call a certain tool may not think.
  const mayThink = request.thinking !== "off" && forcedTool === undefined;
  const effort = mayThink ? (request.reasoning_effort ?? options.defaultEffort?.()) : undefined;
  return {
    model,
    max_tokens: maxTokens,
    ...toMessagesRequest(request.messages, { model, fileIdOf: (image) => uploaded.get(imageIdentity(image))?.fileId }),
    ...(tools.length > 0 && { tools: tools.map(({ parameters, ...tool }) => ({ ...tool, input_schema: parameters })) }),
    ...(forcedTool !== undefined && { tool_choice: { type: "tool", name: forcedTool } }),
    ...samplingFields(effort, maxTokens, request.temperature),
  };
}

/** Who listens for a stream gets the answer in one piece. */
function announce({ reasoning, text }: ProviderCompletion, { on_delta }: ProviderRequest): void {
  if (reasoning) on_delta?.({ type: "reasoning", text: reasoning });
  if (text) on_delta?.({ type: "text", text });
}
