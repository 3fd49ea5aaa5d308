import type { CallMeta } from "@plenvaro/model-gateway";
import { cloudCallerHeaders, type CloudLink } from "../../assembly/cloud-link.ts";
import type { ProviderConfig, SettingsDocument } from "../settings/settings-document.ts";
import type { UsableSource } from "./selection.ts";

const CLOUD_PROVIDER_ID = "plenvaro-cloud";
/** Of the cloud's models when the settings name no source for them. */
const CLOUD_FALLBACK_PROVIDER_ID = "plenvaro-cloud-link";

/** The models that are paid with the cloud's credits. */
export function cloudSourceAt(cloudBase: string): ProviderConfig {
  return {
    id: CLOUD_PROVIDER_ID,
    kind: "plenvaro_cloud",
    label: "Plenvaro 云",
    model: "plenvaro-default",
    region: "cn",
    base_url: `${cloudBase}/v1/ai`,
  };
}

/** With the cloud's source at that address. One that is there keeps its models. */
export function withCloudSource(document: SettingsDocument, cloudBase: string, models: string[]): SettingsDocument {
  const source = cloudSourceAt(cloudBase);
  const place = document.providers.findIndex(({ kind }) => kind === source.kind);
  const before = document.providers[place];
  const { model } = before ?? source;
  const [first = model] = models;
  const offered = models.length > 0 && { models, model: models.includes(model) ? model : first };
  const next = { ...(before ?? source), ...offered, base_url: source.base_url };
  return {
    ...document,
    providers: before ? document.providers.with(place, next) : [...document.providers, next],
  };
}

/** For decisions, which need no source of their own as long as the brand is linked. */
export function bareCloudSource({ base, token, fetch }: CloudLink): UsableSource {
  return { ...cloudSourceAt(base), id: CLOUD_FALLBACK_PROVIDER_ID, key: token, ...(fetch && { fetch }) };
}

/** Only the cloud is told who is calling. */
export function callerHeadersOf({ kind }: ProviderConfig): {
  requestHeaders?: (meta: CallMeta) => Record<string, string>;
} {
  return kind === "plenvaro_cloud" ? { requestHeaders: cloudCallerHeaders } : {};
}
