import type { ProtocolId } from "./model.ts";
import { subscriptionHeaders } from "./sign-in/subscription-token.ts";

const ANTHROPIC_VERSION = { "anthropic-version": "2023-06-01" };

/** What lets a request in on this protocol, be it for an answer or for the list of models. */
export function keyHeaders(api: ProtocolId, key: string | undefined): Record<string, string> {
  if (api === "anthropic-messages") return { ...ANTHROPIC_VERSION, ...(key && { "x-api-key": key }) };
  if (!key) return {};
  if (api === "google-generative-ai") return { "x-goog-api-key": key };
  if (api === "azure-openai-responses") return { "api-key": key };
  return api === "openai-codex-responses" ? subscriptionHeaders(key) : { authorization: `Bearer ${key}` };
}
