/*
 * Gives the name under which a source is shown. The account, the subscription and the cloud have
 * fixed names whatever their row says, and the other kinds show their stored label.
 */
import { PLENVARO_SOURCE_LABEL } from "@plenvaro/model-gateway";
import type { ProviderConfig } from "../settings/settings-document.ts";

export const QUORVANE_API_LABEL = "Quorvane API";
export const SUBSCRIPTION_SOURCE_LABEL = "ChatGPT 订阅";
const QUORVANE_ACCOUNT_LABEL = "Quorvane 账号";
const CLOUD_LABEL = PLENVARO_SOURCE_LABEL;
/** They don't tell the key from the account. */
const QUORVANE_API_LEGACY_LABELS = ["Quorvane", "Quorvane 官方"];

export function providerDisplayLabel({ kind, label }: Pick<ProviderConfig, "kind" | "label">): string {
  if (kind === "quorvane_account") return QUORVANE_ACCOUNT_LABEL;
  if (kind === "openai-codex") return SUBSCRIPTION_SOURCE_LABEL;
  if (kind === "plenvaro_cloud") return CLOUD_LABEL;
  // Only a whole match is replaced, apart from blanks around it: "Quorvane work" stays.
  return kind === "quorvane" && QUORVANE_API_LEGACY_LABELS.includes(label.trim()) ? QUORVANE_API_LABEL : label;
}
