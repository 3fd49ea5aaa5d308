import { join } from "node:path";
import type { HostedConfig } from "@plenvaro/contracts/cloud/hosted-env";
import { type JsonFileOptions, openJsonFile } from "@plenvaro/core";
import { cloudSourceAt, MODELS_FILE, SETTINGS_FORM } from "../models/index.ts";

/** Before the model settings load. The keys of the brand's own sources stayed at home, so only the cloud can answer. */
export function ensureCloudModelDefault(directory: string, config: HostedConfig, options: JsonFileOptions): void {
  const file = openJsonFile(join(directory, MODELS_FILE), SETTINGS_FORM, options);
  const settings = file.read();
  const existing = settings.providers.find(({ kind }) => kind === "plenvaro_cloud");
  const source = existing ?? cloudSourceAt(config.cloud_base_url);
  file.write({
    ...settings,
    providers: existing ? settings.providers : [...settings.providers, source],
    defaults: { ...settings.defaults, default: source.id, by_purpose: {} },
  });
}
