/*
 * Offers one table of OpenAI models through three providers: Responses, Chat Completions and
 * Azure. `modelsAt` joins the rows with an endpoint's provider id, protocol, address and compat
 * switches. A model added to `MODELS` therefore appears under all three, and a row holds only what
 * is true at every endpoint.
 */
import type { Model } from "../model.ts";
import type { Provider } from "../provider.ts";

const OPENAI_URL = "https://api.openai.com/v1";
/**
 * A plain string, not a template literal: the braces reach the provider and its models unchanged.
 */
const AZURE_URL = "https://{resource}.openai.azure.com/openai/v1";

const REASONING = {
  input: ["text", "image"],
  reasoning: true,
  thinkingLevels: ["off", "low", "medium", "high", "xhigh"],
  contextWindow: 272_000,
  maxTokens: 128_000,
} as const satisfies Partial<Model>;

const PLAIN = {
  input: ["text", "image"],
  reasoning: false,
  contextWindow: 1_000_000,
  maxTokens: 32_768,
} as const satisfies Partial<Model>;

/** Best first. */
const MODELS = [
  { ...REASONING, id: "gpt-6.1-sol", name: "GPT-6.1 Sol" },
  { ...REASONING, id: "gpt-6-luna", name: "GPT-6 Luna" },
  { ...REASONING, id: "gpt-5.5", name: "GPT-5.5" },
  { ...PLAIN, id: "gpt-4.1", name: "GPT-4.1" },
];

/**
 * `endpoint` is spread last, so its members would win over a row's. Each call makes new model
 * objects: `gpt-4.1` exists three times, with three `provider` values, though nested values such
 * as `input` are shared between them.
 */
function modelsAt(endpoint: Pick<Model, "provider" | "api" | "baseUrl" | "compat">): Model[] {
  return MODELS.map((model) => ({ ...model, ...endpoint }));
}

const OPENAI_KEY = { name: "OpenAI API key", env: ["OPENAI_API_KEY"], offersLogin: true };
/**
 * For the two providers at `OPENAI_URL`. Azure passes its own `compat` without
 * `supportsCacheOptions`, a switch that `COMPAT_GATES` doesn't list for its protocol.
 */
const OPENAI_COMPAT = { supportsMidConvoSystemMessages: true, supportsCacheOptions: true };

export const openaiProvider: Provider = {
  id: "openai",
  name: "OpenAI",
  baseUrl: OPENAI_URL,
  apiKey: OPENAI_KEY,
  models: modelsAt({ provider: "openai", api: "openai-responses", baseUrl: OPENAI_URL, compat: OPENAI_COMPAT }),
};

/** The same models on the older wire, which is the one that most proxies pass on. */
export const openaiChatProvider: Provider = {
  id: "openai-chat",
  name: "OpenAI (Chat Completions)",
  baseUrl: OPENAI_URL,
  apiKey: OPENAI_KEY,
  models: modelsAt({ provider: "openai-chat", api: "openai-completions", baseUrl: OPENAI_URL, compat: OPENAI_COMPAT }),
};

/** A model's id is the name of its deployment. These are the names that Azure proposes. */
export const azureProvider: Provider = {
  id: "azure-openai",
  name: "Azure OpenAI",
  baseUrl: AZURE_URL,
  apiKey: { name: "Azure OpenAI API key", env: ["AZURE_OPENAI_API_KEY"], offersLogin: true },
  models: modelsAt({
    provider: "azure-openai",
    api: "azure-openai-responses",
    baseUrl: AZURE_URL,
    compat: { supportsMidConvoSystemMessages: true },
  }),
};
