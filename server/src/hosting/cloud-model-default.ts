import { join } from "node:path";
import type { HostedConfig } from "@plenvaro/contracts/cloud/hosted-env";
import { type JsonFileOptions, openJsonFile } from "@plenvaro/core";
import { MODELS_FILE, SETTINGS_FORM } from "../models/index.ts";

const HOSTED_CLOUD_PROVIDER_ID = "plenvaro-cloud";
const CLOUD_SOURCE = { kind: "plenvaro_cloud", label: "Plenvaro 云", model: "plenvaro-default", region: "cn" } as const;

/** Before the model settings load. The keys of the brand's own sources stayed at home, so only the cloud can answer. */
export function ensureCloudModelDefault(directory: string, config: HostedConfig, options: JsonFileOptions): void {
  const file = openJsonFile(join(directory, MODELS_FILE), SETTINGS_FORM, options);
  const settings = file.read();
  const existing = settings.providers.find(({ kind }) => kind === CLOUD_SOURCE.kind);
  const source = existing ?? {
    id: HOSTED_CLOUD_PROVIDER_ID,
    ...CLOUD_SOURCE,
    base_url: `${config.cloud_base_url}/v1/ai`,
  };
  file.write({
    ...settings,
    providers: existing ? settings.providers : [...settings.providers, source],
    defaults: { ...settings.defaults, default: source.id, by_purpose: {} },
  });
}
