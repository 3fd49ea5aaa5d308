/*
 * Derives a Quorvane source from environment variables and tells which addresses count as the
 * official ones. officialMessagesUrl is the base of it all: the chat address, the comparison of
 * origins and the choice between the two wires are worked out from it. Without a key in the
 * environment there is no such source.
 */
import { BUILT_IN_MODELS, DEFAULT_BASE_URL } from "@quorvane-ai/kiv-llm-quorvane/api";
import type { Environment } from "../../assembly/server.ts";
import { priceFieldsFor } from "../prices/source-prices.ts";
import type { ProviderConfig, SettingsDocument } from "../settings/settings-document.ts";
import { QUORVANE_API_LABEL } from "./labels.ts";
import type { UsableSource } from "./selection.ts";

export const ENV_PROVIDER_ID = "env";
export const QUORVANE_KEY_ENV = "QUORVANE_API_KEY";
const QUORVANE_MESSAGES_ENV = "PLENVARO_QUORVANE_MESSAGES";

export const QUORVANE_DEFAULT_MODEL = BUILT_IN_MODELS[0]?.id ?? "";

const CHAT_PATHS = ["", "/", "/v1", "/v1/"];

/** The address that `kiv` uses: the Messages wire lies there. */
export function officialMessagesUrl(env: Environment): string {
  // `||` and not `??`, so that a variable that is set but blank also gives the default address.
  return env.QUORVANE_BASE_URL?.trim() || DEFAULT_BASE_URL;
}

/** The chat-completions wire on the same origin. */
export function officialChatUrl(env: Environment): string {
  const address = officialMessagesUrl(env);
  const url = URL.parse(address);
  // Any path is dropped: an address that ends in "/foo" becomes the origin with "/v1". One that
  // can't be parsed is passed on as it is.
  return url ? `${url.origin}/v1` : address;
}

export function isOfficialOrigin(base_url: string, env: Environment): boolean {
  const origin = URL.parse(base_url)?.origin;
  // Without the first test, two addresses that can't be parsed would both give undefined and count
  // as the same origin.
  return origin !== undefined && origin === URL.parse(officialMessagesUrl(env))?.origin;
}

export function quorvaneUsesMessages(
  { kind, base_url }: Pick<ProviderConfig, "kind" | "base_url">,
  env: Environment,
): boolean {
  if (kind !== "quorvane" || env[QUORVANE_MESSAGES_ENV]?.trim() !== "1") return false;
  const url = URL.parse(base_url);
  // Only a plain chat address is exchanged for the Messages one. A source with another path or a
  // query keeps the address that it was given.
  return url !== null && isOfficialOrigin(base_url, env) && CHAT_PATHS.includes(url.pathname) && url.search === "";
}

/** It is never stored, and neither is its key. */
export function environmentSource(env: Environment, document: SettingsDocument): UsableSource | undefined {
  const key = env[QUORVANE_KEY_ENV]?.trim();
  if (!key) return undefined;
  const base_url = officialChatUrl(env);
  const model = QUORVANE_DEFAULT_MODEL;
  return {
    id: ENV_PROVIDER_ID,
    kind: "quorvane",
    label: QUORVANE_API_LABEL,
    base_url,
    model,
    models: document.enabled_models?.[ENV_PROVIDER_ID]?.listed,
    region: "cn",
    ...priceFieldsFor({ model }, undefined, base_url, document.pricing),
    key,
  };
}
