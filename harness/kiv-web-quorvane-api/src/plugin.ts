import { credentialRef } from "@quorvane-ai/kiv-credentials";
import type {} from "@quorvane-ai/kiv-web";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";

export const name = "web-quorvane-api";
export const inject = ["web"];

export const Config = Schema.object({
  credential: Schema.union(["conversation", "api-key", "account"])
    .default("conversation")
    .description("What pays for a search: what pays for the conversation, the API key, or the account."),
  searchBaseURL: Schema.string().description("An endpoint of its own. Only the key of searchApiKeyEnv goes there."),
  searchApiKeyEnv: Schema.string().description("The name of the credential that holds an API key for search alone."),
}).default({});

export type WebApiConfig = Resolved<typeof Config>;

/** Searches through the Quorvane web API, with the credential that the harness has for the models. */
export function apply(ctx: Context, config: WebApiConfig): void {
  // Now, and not at the first search: a command that runs before it must not inherit the key.
  if (config.searchApiKeyEnv) credentialRef(config.searchApiKeyEnv);
  ctx.web.registerSearchProvider({
    id: "quorvane-api",
    description: "Quorvane",
    available: () => true,
    ready: async (llmProvider) => (await import("./search.ts")).isReady(ctx, config, llmProvider),
    search: async (request, signal) => (await import("./search.ts")).search(ctx, config, request, signal),
  });
}
