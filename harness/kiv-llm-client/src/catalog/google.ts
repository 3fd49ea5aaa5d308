/*
 * Describes the Google provider and its Gemini models as plain data, where a row spreads either
 * `COMMON` or `LEVELLED` before its own id and name.
 */
import type { Model } from "../model.ts";
import type { Provider } from "../provider.ts";

const BASE_URL = "https://generativelanguage.googleapis.com/v1beta";

/**
 * `satisfies` checks these members against `Model` while `as const` keeps their literal types, so
 * a misspelt field fails to compile even though `id` and `name` are still to come.
 */
const COMMON = {
  api: "google-generative-ai",
  provider: "google",
  baseUrl: BASE_URL,
  input: ["text", "image"],
  reasoning: true,
  contextWindow: 1_048_576,
  maxTokens: 65_536,
} as const satisfies Partial<Model>;

/** These always think, and are told a level instead of a budget. */
const LEVELLED = {
  ...COMMON,
  thinkingLevels: ["low", "medium", "high"],
  compat: { adaptiveThinking: true },
} as const satisfies Partial<Model>;

export const googleProvider: Provider = {
  id: "google",
  name: "Google",
  baseUrl: BASE_URL,
  apiKey: { name: "Gemini API key", env: ["GEMINI_API_KEY", "GOOGLE_API_KEY"], offersLogin: true },
  models: [
    { ...LEVELLED, id: "gemini-3.1-pro-preview", name: "Gemini 3.1 Pro" },
    { ...LEVELLED, id: "gemini-3.8-flash", name: "Gemini 3.8 Flash" },
    { ...COMMON, id: "gemini-2.5-flash", name: "Gemini 2.5 Flash" },
  ],
};
