import type { ModelRef } from "@plenvaro/model-gateway";
import { latestGeneration } from "../catalogue/series.ts";
import type { ProviderConfig, SettingsDocument } from "../settings/settings-document.ts";
import { entryOf } from "../settings/tables.ts";

export const SUBSCRIPTION_SOURCE_ID = "openai-codex";
/** Stands for "no model". No provider answers for it. */
export const STUB_REF: ModelRef = { provider: "stub", model: "stub" };

export interface UsableSource extends ProviderConfig {
  /** Empty for the subscription, where each person has a sign-in of their own. */
  key: string;
  /** In place of the platform's. */
  fetch?: typeof fetch;
}

/** A model's own name may hold slashes, a source's id none. */
export function splitModelId(id: string): { source_id: string; model: string | undefined } {
  const slash = id.indexOf("/");
  return slash < 0
    ? { source_id: id, model: undefined }
    : { source_id: id.slice(0, slash), model: id.slice(slash + 1) };
}

export function refOf(source: ProviderConfig, model = source.model): ModelRef {
  return { provider: source.id, model, region: source.region };
}

/** Its listing is short and all of it can chat, so new models are announced. Other listings hold anything. */
export function isCatalogueSource({ kind }: ProviderConfig): boolean {
  return kind !== "openai_compatible" && kind !== "anthropic_compatible";
}

export function hasOwnKey({ kind }: ProviderConfig): boolean {
  return kind === "quorvane" || kind === "openai_compatible" || kind === "anthropic_compatible";
}

export function knownModels({ model, models = [], picker_models = [] }: ProviderConfig): string[] {
  return [...new Set([...models, ...picker_models, model])];
}

/** Until the user chooses. */
function firstEnabledModels(source: ProviderConfig): string[] {
  return source.kind === "openai-codex" ? knownModels(source) : latestGeneration(knownModels(source));
}

/** Which sources and models the settings put to use. */
export class Selection {
  readonly document: SettingsDocument;
  /** In stored order. */
  readonly sources: readonly UsableSource[];
  /** The brand's link to the cloud, which answers decisions where no source does. */
  readonly bareCloud: UsableSource | undefined;

  constructor(document: SettingsDocument, sources: readonly UsableSource[], bareCloud?: UsableSource) {
    this.document = document;
    this.sources = sources;
    this.bareCloud = bareCloud;
  }

  source(id: string): UsableSource | undefined {
    return this.sources.find((source) => source.id === id);
  }

  cloud(): UsableSource | undefined {
    return this.sources.find(({ kind }) => kind === "plenvaro_cloud");
  }

  /** In the user's order. Those that it doesn't name follow as they are stored. */
  ordered(): UsableSource[] {
    const named = (this.document.defaults.source_order ?? []).flatMap((id) => this.source(id) ?? []);
    return [...new Set([...named, ...this.sources])];
  }

  resolve(id: string): ModelRef | undefined {
    const { source_id, model } = splitModelId(id);
    const source = this.source(source_id);
    return source && (model === undefined || knownModels(source).includes(model)) ? refOf(source, model) : undefined;
  }

  /** When the chosen model is gone but its source isn't, that source's main model stands in. */
  defaultRef(): ModelRef {
    const chosen = this.document.defaults.default ?? "";
    const source = this.source(splitModelId(chosen).source_id) ?? this.ordered()[0];
    return this.resolve(chosen) ?? (source ? refOf(source) : STUB_REF);
  }

  /** They are in use, and can't be taken out of the chooser. */
  lockedModels(source: ProviderConfig): string[] {
    const { default: chosen, by_purpose = {} } = this.document.defaults;
    const refs = [chosen, ...Object.values(by_purpose)].flatMap((id) => (id && this.resolve(id)) || []);
    return [
      ...new Set([source.model, ...refs.filter(({ provider }) => provider === source.id).map(({ model }) => model)]),
    ];
  }

  /** What the chooser offers of a source, its main model first. */
  selectedModels(source: ProviderConfig): string[] {
    const known = knownModels(source);
    const enabled = entryOf(this.document.enabled_models, source.id)?.enabled;
    const picked = isCatalogueSource(source) ? (enabled ?? firstEnabledModels(source)) : (source.picker_models ?? []);
    return [
      ...new Set([source.model, ...picked.filter((model) => known.includes(model)), ...this.lockedModels(source)]),
    ];
  }
}
