import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { malformed } from "../client-error.ts";
import { endpointUrl, fetchObject, type HttpOptions } from "../http.ts";
import { countOf, objectsOf, textOf } from "../json-members.ts";
import type { Model, ThinkingLevel } from "../model.ts";
import type { Provider } from "../registry.ts";
import { subscriptionOAuth } from "../sign-in/subscription-oauth.ts";
import type { SubscriptionSettings } from "../sign-in/subscription-settings.ts";
import { subscriptionHeaders } from "../sign-in/subscription-token.ts";

export const SUBSCRIPTION_PROVIDER_ID = "openai-codex";

const LEVELS: readonly ThinkingLevel[] = ["minimal", "low", "medium", "high", "xhigh", "max"];

/** Best first. */
const MODELS = [
  { id: "gpt-6.1-sol", name: "GPT-6.1 Sol" },
  { id: "gpt-6-sol", name: "GPT-6 Sol" },
  { id: "gpt-6-luna", name: "GPT-6 Luna" },
  { id: "gpt-5.5", name: "GPT-5.5" },
];

/** The ChatGPT subscription. Without settings it tells its models, but offers no sign-in. */
export function subscriptionProvider(settings?: SubscriptionSettings): Provider {
  const baseUrl = settings?.baseUrl ?? "";
  return {
    id: SUBSCRIPTION_PROVIDER_ID,
    name: "ChatGPT",
    models: MODELS.map(({ id, name }) => ({ ...subscriptionModel(baseUrl, id), name })),
    ...(settings !== undefined && {
      baseUrl,
      oauth: subscriptionOAuth(settings),
      fetchModels: (token, http) => fetchModels(baseUrl, token, http),
    }),
  };
}

/** What is taken to be true of any model of the subscription, also of one that is newer than the table. */
export function subscriptionModel(baseUrl: string, id: string): Model {
  return {
    id,
    name: id,
    api: "openai-codex-responses",
    provider: SUBSCRIPTION_PROVIDER_ID,
    baseUrl,
    input: ["text", "image"],
    reasoning: true,
    thinkingLevels: ["low", "medium", "high", "xhigh"],
    contextWindow: 272_000,
    maxTokens: 128_000,
  };
}

async function fetchModels(baseUrl: string, token: string, http: HttpOptions): Promise<Model[]> {
  const url = endpointUrl(baseUrl, "/codex/models");
  const { models } = await fetchObject({ ...http, url, headers: subscriptionHeaders(token), secrets: [token] });
  if (!Array.isArray(models)) throw malformed("it holds no list of models");
  return objectsOf(models)
    .filter(({ slug, visibility = "list" }) => textOf(slug) !== "" && visibility === "list")
    .map((row) => listedModel(subscriptionModel(baseUrl, textOf(row.slug)), row));
}

function listedModel(assumed: Model, row: JsonObject): Model {
  const { input_modalities: inputs, supported_reasoning_levels: levels } = row;
  const efforts = objectsOf(levels).map(({ effort }) => effort);
  return {
    ...assumed,
    name: textOf(row.display_name) || assumed.name,
    contextWindow: countOf(row.context_window) || assumed.contextWindow,
    ...(Array.isArray(inputs) && { input: assumed.input.filter((kind) => inputs.includes(kind)) }),
    ...(Array.isArray(levels) && { thinkingLevels: LEVELS.filter((level) => efforts.includes(level)) }),
  };
}
