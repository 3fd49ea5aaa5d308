import type { SourceInput } from "@plenvaro/api";
import { type ModelServer, type ModelServerOptions, startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import { type Client, dataOf } from "./client.ts";
import type { Scope } from "./scratch.ts";

export interface ModelSourceOptions extends ModelServerOptions {
  /** By default "local". */
  id?: string;
  /** Such as prices, or another kind. By default the chat-completions wire and the model "test-model". */
  source?: SourceInput;
}

/** Starts the local model server and saves it as a source of the owner's brand. The first one is the default. */
export async function addModelSource(
  scope: Scope,
  owner: Client,
  { id = "local", source, ...script }: ModelSourceOptions = {},
): Promise<ModelServer> {
  const server = await startModelServer(script);
  scope.after(() => server.close());
  const input = { kind: "openai_compatible", base_url: server.baseURL, model: "test-model", api_key: server.apiKey };
  await dataOf(owner.put(`/v1/models/providers/${id}`, { ...input, ...source }));
  return server;
}
