import type { ProviderConfig } from "./settings-document.ts";

export const ANTHROPIC_NATIVE_URL = "https://api.anthropic.com";

/** Anthropic's imitation of the chat-completions wire has neither caching nor thinking, so its own wire is used. */
export function migrateAnthropicNativeConfig(config: ProviderConfig, at: string): ProviderConfig | undefined {
  const { kind, base_url } = config;
  if (kind !== "openai_compatible" || URL.parse(base_url)?.origin !== ANTHROPIC_NATIVE_URL) return undefined;
  const { embedding_model: _embedding, transcription_model: _transcription, ...kept } = config;
  return {
    ...kept,
    kind: "anthropic_compatible",
    base_url: ANTHROPIC_NATIVE_URL,
    migrated_from: { kind, base_url, at },
  };
}
