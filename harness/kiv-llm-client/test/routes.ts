/*
 * Points catalog models at the local test server and holds the messages, tools and helpers that
 * the wire tests share. A route pairs such a model with the server's key for its api. The ask
 * helper sends a conversation over a route and gathers the answer, and resultsOf turns the calls
 * in that answer into the results for the next turn.
 */
import assert from "node:assert/strict";
import {
  type AssistantMessage,
  type CallOptions,
  catalogProviders,
  collectAnswer,
  type Conversation,
  type Message,
  type Model,
  type ModelCompat,
  streamAnswer,
} from "../src/index.ts";
import { type ModelServer, ONE_PIXEL_PNG } from "../src/testing/index.ts";

interface Route {
  model: Model;
  apiKey: string;
}

/** A model of the catalog at the local server: by default the provider's first. */
export function routeTo(server: ModelServer, providerId: string, modelId?: string): Route {
  const { models = [] } = catalogProviders().find(({ id }) => id === providerId) ?? {};
  // Without a modelId each id is compared with itself, so the first model matches. An unknown
  // provider has an empty list and fails the assert.
  const model = models.find(({ id }) => id === (modelId ?? id));
  assert.ok(model);
  return { model: { ...model, baseUrl: server.baseUrlOf(model.api) }, apiKey: server.keyOf(model.api) };
}

export function withCompat(route: Route, compat: ModelCompat, id = route.model.id): Route {
  return { ...route, model: { ...route.model, id, compat } };
}

/**
 * Functions and not finished routes, because the address is known only once a test has started its
 * server.
 */
export const ROUTES: Record<string, (server: ModelServer) => Route> = {
  "Messages with a thinking budget": (server) => routeTo(server, "anthropic", "claude-haiku-4-5"),
  "Messages with adaptive thinking": (server) => routeTo(server, "anthropic"),
  "Chat Completions": (server) => routeTo(server, "openai-chat"),
  Responses: (server) => routeTo(server, "openai"),
  Azure: (server) => routeTo(server, "azure-openai"),
  "the subscription": (server) => routeTo(server, "openai-codex"),
  "Gemini with a thinking level": (server) => routeTo(server, "google"),
  "Gemini with a thinking budget": (server) => routeTo(server, "google", "gemini-2.5-flash"),
};

export const HELLO: Message = { role: "user", content: [{ type: "text", text: "Hello" }] };
export const IMAGE = { type: "image", mediaType: "image/png", data: ONE_PIXEL_PNG } as const;
export const tools = [{ name: "look", description: "Looks.", parameters: { type: "object" } }];

export function ask(
  { model, apiKey }: Route,
  conversation: Conversation = { messages: [HELLO] },
  options: CallOptions = {},
) {
  // Options come last, so an apiKey among them replaces the route's.
  return collectAnswer(streamAnswer(model, conversation, { apiKey, ...options }));
}

export function resultsOf({ content }: AssistantMessage): Message[] {
  return content.flatMap((block): Message[] =>
    block.type === "tool-call" ? [{ role: "tool", toolCallId: block.id, content: [IMAGE] }] : [],
  );
}

/** An answer of exactly these events. */
export function raw(...events: object[]): { raw: string[] } {
  // The blank line is what ends a server-sent event.
  return { raw: events.map((event) => `data: ${JSON.stringify(event)}\n\n`) };
}
