/*
 * Declares the settings of the model-driven search and registers one provider for it when the
 * plugin loads. The key's reference is worked out here, while addresses and key values are left to
 * the provider.
 */
import { credentialRef } from "@quorvane-ai/kiv-credentials";
import { API_VERSION, DEFAULT_API_KEY_REF } from "@quorvane-ai/kiv-llm-quorvane";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { BASE_URL_VARIABLE, QuorvaneSearchProvider } from "./provider.ts";

export const name = "web-search-quorvane";
export const inject = ["web"];

/**
 * The outer default lets the plugin load without settings. The two key fields and baseURL have no
 * default and stay undefined, which the provider reads as a cue to look elsewhere.
 */
export const Config = Schema.object({
  apiKey: Schema.string().role("secret").description("The API key itself. Prefer apiKeyEnv."),
  apiKeyEnv: Schema.string().description(`The name of the credential that holds the API key; ${DEFAULT_API_KEY_REF}.`),
  baseURL: Schema.string().description(`The address of the Messages API. By default ${BASE_URL_VARIABLE}.`),
  model: Schema.string().default("quorvane-1").description("The model that is asked to search."),
  apiVersion: Schema.string().default(API_VERSION).description("The version of the Messages API."),
  maxTokens: Schema.natural().min(1).default(4096).description("The most tokens of the model's answer."),
  maxUses: Schema.natural().min(1).default(5).description("How often the model may search for one query."),
}).default({});

export type QuorvaneSearchConfig = Resolved<typeof Config>;

export function apply(ctx: Context, config: QuorvaneSearchConfig): void {
  // A name given in the settings goes through credentialRef at load, before any search. A literal
  // apiKey takes precedence over this reference later on.
  const keyRef = config.apiKeyEnv ? credentialRef(config.apiKeyEnv) : DEFAULT_API_KEY_REF;
  ctx.web.registerSearchProvider(new QuorvaneSearchProvider(ctx, config, keyRef));
}
