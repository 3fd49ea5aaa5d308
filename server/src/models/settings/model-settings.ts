import { ApiError, type SourceInput } from "@plenvaro/api";
import type { JsonFile } from "@plenvaro/core";
import type { Brand } from "../../assembly/brand.ts";
import { cloudFetchOf, cloudLinkOf } from "../../assembly/cloud-link.ts";
import { swapRetiredModels } from "../catalogue/retired-models.ts";
import { MODELS_FILE } from "../files.ts";
import { bareCloudSource, withCloudSource } from "../sources/cloud-source.ts";
import { ENV_PROVIDER_ID, environmentSource, QUORVANE_KEY_ENV } from "../sources/environment-source.ts";
import { providerDisplayLabel } from "../sources/labels.ts";
import type { UsableSource } from "../sources/selection.ts";
import { migrateAnthropicNativeConfig } from "./anthropic-migration.ts";
import { type ProviderConfig, SETTINGS_FORM, type SettingsDocument } from "./settings-document.ts";
import { sourceFrom, withoutSource, withSource } from "./source-changes.ts";
import { originOf, SourceKeys } from "./source-keys.ts";

const DROP_ACTOR = { kind: "system", id: "models.quorvane_account" } as const;

/** One brand's `models.json` and the keys of its sources. No change yields, so two never interleave. */
export class ModelSettings {
  private readonly brand: Brand;
  private readonly file: JsonFile<SettingsDocument>;
  private readonly keys: SourceKeys;

  constructor(brand: Brand) {
    this.brand = brand;
    this.keys = new SourceKeys(brand);
    this.file = brand.openJsonFile(MODELS_FILE, SETTINGS_FORM);
    const upgraded = this.upgraded(this.read());
    if (JSON.stringify(upgraded) !== JSON.stringify(this.read())) this.write(upgraded);
  }

  read(): SettingsDocument {
    return this.file.read();
  }

  write(document: SettingsDocument): void {
    this.file.write(document);
  }

  /** The stored sources, then the environment's. One without its key is among them. */
  sources(): (ProviderConfig & { key: string | undefined })[] {
    const stored = this.read().providers.map((source) => ({
      ...source,
      key: this.keys.keyOf(source) ?? this.cloudTokenFor(source),
    }));
    const given = environmentSource(this.brand.server.env, this.read());
    return given ? [...stored, given] : stored;
  }

  usableSources(): UsableSource[] {
    const cloudFetch = cloudFetchOf(this.brand.server);
    return this.sources().flatMap(({ key, ...source }) =>
      key === undefined ? [] : [{ ...source, key, ...(source.kind === "plenvaro_cloud" && cloudFetch) }],
    );
  }

  save(id: string, input: SourceInput): void {
    const before = this.read();
    const existing = before.providers.find((source) => source.id === id);
    const source = sourceFrom(id, input, existing, { ...this.brand.server, overlay: before.pricing });
    const write = (): void => this.write(withSource(before, source, input.api_key !== undefined));
    if (input.api_key !== undefined) return this.keys.putWith(source, input.api_key, write);
    if (
      existing &&
      this.keys.keyOf(existing) !== undefined &&
      originOf(existing.base_url) !== originOf(source.base_url)
    ) {
      throw new ApiError("invalid_input", "地址换到了另一个站点，原来的 key 不会跟过去：请把 key 再填一次");
    }
    write();
  }

  remove(id: string): void {
    if (!this.sources().some((source) => source.id === id)) throw new ApiError("not_found", `没有这个 provider：${id}`);
    if (id === ENV_PROVIDER_ID) {
      const message = `这一条是环境变量 ${QUORVANE_KEY_ENV} 给的，界面上删不掉；把那个环境变量去掉再重启即可`;
      throw new ApiError("invalid_input", message);
    }
    this.write(withoutSource(this.read(), id));
    this.keys.remove(id);
  }

  /** Nothing while the brand isn't linked to the cloud. */
  bareCloud(): UsableSource | undefined {
    const link = cloudLinkOf(this.brand);
    return link && bareCloudSource(link);
  }

  /** After the brand was linked to the cloud, or unlinked. Writing makes the gateways read the sources' keys anew. */
  followCloudLink(models: string[]): void {
    const link = cloudLinkOf(this.brand);
    this.write(link ? withCloudSource(this.read(), link.base, models) : { ...this.read() });
  }

  /** For when the Quorvane account is signed out of. Answers whether it had a source. */
  dropAccountProvider(reason: string): boolean {
    const dropped = this.read().providers.filter(({ kind }) => kind === "quorvane_account");
    if (dropped.length === 0) return false;
    for (const { id } of dropped) this.remove(id);
    const { events, clock } = this.brand;
    events.append({
      type: "model.account_signed_out",
      actor: DROP_ACTOR,
      correlation: { trace_id: `qva_${reason}_${clock.now()}` },
      payload: { providers: dropped.map(({ id }) => id), reason },
    });
    for (const source of reason === "expired" ? dropped : []) {
      events.append({
        type: "model_source.relogin_needed",
        actor: DROP_ACTOR,
        correlation: { trace_id: `relogin_${source.id}_${clock.now()}` },
        payload: { provider: source.id, label: providerDisplayLabel(source) },
      });
    }
    return true;
  }

  /** Seeds a brand that has no source yet from another's settings, without keys. Answers the number of sources. */
  importSettings(snapshot: Pick<SettingsDocument, "providers" | "defaults">): number {
    // Parsing copies it, and drops the members that settings no longer have.
    const { providers: all, defaults } = SETTINGS_FORM.parse({ ...snapshot, version: 1 });
    const providers = all.filter(({ id }) => id !== ENV_PROVIDER_ID);
    if (this.read().providers.length > 0 || providers.length === 0) return 0;
    this.write(this.upgraded({ ...this.read(), providers, defaults }));
    return providers.length;
  }

  /** The link's token goes only to the cloud that issued it, whatever address the source names. */
  private cloudTokenFor({ kind, base_url }: ProviderConfig): string | undefined {
    const link = kind === "plenvaro_cloud" ? cloudLinkOf(this.brand) : undefined;
    return link && originOf(link.base) === originOf(base_url) ? link.token : undefined;
  }

  private upgraded(document: SettingsDocument): SettingsDocument {
    const at = this.brand.clock.now();
    const providers = document.providers.map((source) => migrateAnthropicNativeConfig(source, at) ?? source);
    return swapRetiredModels({ ...document, providers }, at);
  }
}
