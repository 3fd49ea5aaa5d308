/*
 * Builds the settings that result when the models offered in the chooser change. A catalogue
 * source keeps its choice in an entry of enabled_models, other sources in picker_models on their
 * own row. The exported functions take the current document from the selection and return a
 * changed copy, which the caller has to write.
 */
import { ApiError } from "@plenvaro/api";
import { noteNewModels } from "../catalogue/new-models.ts";
import { ENV_PROVIDER_ID } from "../sources/environment-source.ts";
import { isCatalogueSource, knownModels, type Selection } from "../sources/selection.ts";
import type { EnabledModels, ProviderConfig, SettingsDocument } from "./settings-document.ts";
import { entryOf } from "./tables.ts";

/** The settings with these models of a source in the chooser. Those that are in use stay there. */
export function withEnabledModels(
  selection: Selection,
  source: ProviderConfig,
  requested: readonly string[],
): SettingsDocument {
  const { document } = selection;
  const known = knownModels(source);
  if (!isCatalogueSource(source)) {
    // The main model always comes first, and unknown names are dropped. If it is the only one
    // left, no list is stored: main "a" with requested ["a"] gives undefined, with ["b"] gives
    // ["a", "b"].
    const picked = new Set([source.model, ...requested.filter((model) => known.includes(model))]);
    return withRow(document, source.id, { picker_models: picked.size > 1 ? [...picked] : undefined });
  }
  if (!source.models?.length) throw new ApiError("invalid_input", "这个来源的模型目录还没读进来，过一会儿再试。");
  // Locked models are added back, so a request that omits one can't switch it off.
  const wanted = new Set([...requested, ...selection.lockedModels(source)]);
  // Filtering the known models keeps their order, whatever the order of the request, and drops
  // names the source doesn't have.
  const enabled = known.filter((model) => wanted.has(model));
  return withEntry(document, source.id, { ...entryFor(selection, source), enabled });
}

/** The settings with what a source has just said that it offers. A new model is announced, not enabled. */
export function withListing(
  selection: Selection,
  source: ProviderConfig,
  models: string[],
  at: string,
): SettingsDocument {
  const document = withRow(selection.document, source.id, { models });
  if (!isCatalogueSource(source)) return document;
  const isFirstReading = !source.models?.length;
  // On the first reading the entry is made from the list just read. Later it is made from the old
  // one, so that what has been added since can still be told apart.
  const entry = entryFor(selection, isFirstReading ? { ...source, models } : source);
  // This changes the entry in place, which is why entryFor has to give a copy.
  noteNewModels(entry, models, at, isFirstReading);
  // The environment's source is joined to the stored rows only when sources are read, so withRow
  // finds no row for it and its list is kept in the entry.
  return withEntry(document, source.id, source.id === ENV_PROVIDER_ID ? { ...entry, listed: models } : entry);
}

/**
 * Marks all known models as seen and clears the notice. A source with no list yet gets the
 * document back unchanged.
 */
export function withModelsSeen(selection: Selection, source: ProviderConfig): SettingsDocument {
  if (!isCatalogueSource(source) || !source.models?.length) return selection.document;
  return withEntry(selection.document, source.id, {
    ...entryFor(selection, source),
    seen: knownModels(source),
    notice: undefined,
  });
}

/** A copy of the source's entry. Its first one holds what the chooser offers now, and no news. */
function entryFor(selection: Selection, source: ProviderConfig): EnabledModels {
  const stored = entryOf(selection.document.enabled_models, source.id);
  return (
    structuredClone(stored) ?? { enabled: selection.selectedModels(source), seen: [], notified: knownModels(source) }
  );
}

function withEntry(document: SettingsDocument, id: string, entry: EnabledModels): SettingsDocument {
  return { ...document, enabled_models: { ...document.enabled_models, [id]: entry } };
}

function withRow(document: SettingsDocument, id: string, change: Partial<ProviderConfig>): SettingsDocument {
  // An id that matches no row leaves the rows as they are; none is added.
  return {
    ...document,
    providers: document.providers.map((source) => (source.id === id ? { ...source, ...change } : source)),
  };
}
