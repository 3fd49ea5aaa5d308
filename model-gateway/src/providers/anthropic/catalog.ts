import type { Model } from "@quorvane-ai/kiv-llm-client";
import { withoutTrailingSlashes } from "../../wire/hint-fields.ts";
import { loadClient } from "../client-completion.ts";
import { type ClientModelFacts, clientModelFacts } from "../client-model-facts.ts";

export interface AnthropicModelFacts extends ClientModelFacts {
  max_tokens: number;
}

export interface AnthropicCatalog {
  models: ReadonlyMap<string, Model>;
  facts: ReadonlyMap<string, AnthropicModelFacts>;
}

const UNKNOWN_CONTEXT_WINDOW = 200_000;
/** Low enough for nearly every compatible endpoint. */
const UNKNOWN_MAX_TOKENS = 8192;

let loading: Promise<AnthropicCatalog> | undefined;
let loaded: AnthropicCatalog | undefined;

export function loadAnthropicCatalog(): Promise<AnthropicCatalog> {
  loading ??= loadClient().then(({ anthropicProvider: { models }, supportedThinkingLevels }) => {
    const factsOf = (model: Model): AnthropicModelFacts => ({
      ...clientModelFacts(model, supportedThinkingLevels(model)),
      max_tokens: model.maxTokens,
    });
    loaded = {
      models: new Map(models.map((model) => [model.id, model])),
      facts: new Map(models.map((model) => [model.id, factsOf(model)])),
    };
    return loaded;
  });
  return loading;
}

/** Nothing for a model that the catalogue doesn't know, nor before `loadAnthropicCatalog` has finished. */
export function anthropicModelFacts(model: string): AnthropicModelFacts | undefined {
  return loaded?.facts.get(catalogId(model));
}

export function clientModelOf(
  { models }: AnthropicCatalog,
  source: { baseUrl: string; model: string; provider: string },
): Model {
  const own = { id: source.model, provider: source.provider, baseUrl: anthropicRoot(source.baseUrl) };
  const known = models.get(catalogId(source.model));
  if (known !== undefined) return { ...known, ...own };
  return {
    ...own,
    name: source.model,
    api: "anthropic-messages",
    // Whether it can see them is for the vision test to find out.
    input: ["text", "image"],
    reasoning: false,
    contextWindow: UNKNOWN_CONTEXT_WINDOW,
    maxTokens: UNKNOWN_MAX_TOKENS,
  };
}

/** People paste the address with its version, or the whole endpoint. */
export function anthropicRoot(baseUrl: string): string {
  return withoutTrailingSlashes(baseUrl.trim()).replace(/\/v1(?:\/messages)?$/, "");
}

/** A model may be named with a router's prefix, with the date of a snapshot, or with a point in its version. */
function catalogId(model: string): string {
  const bare = model.slice(model.lastIndexOf("/") + 1).toLowerCase();
  return bare.replace(/-(?:\d{8}|latest)$/, "").replaceAll(".", "-");
}
