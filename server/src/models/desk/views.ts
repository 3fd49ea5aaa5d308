/*
 * Shapes the settings and the current selection into the plain objects that the API hands out: the
 * list of sources, the defaults, and the models of one source. The functions only read what they
 * are given, so a caller who has just written must pass a newly taken selection to see the change.
 */
import type { DefaultsView, EnabledModelsView, SourceView } from "@plenvaro/api";
import { priceKey } from "@plenvaro/model-gateway";
import { retiredSwaps } from "../catalogue/retired-models.ts";
import { vendorOfModel } from "../catalogue/vendors.ts";
import { CNY_RATES, officialPriceCny } from "../prices/price-catalogue.ts";
import type { ModelSettings } from "../settings/model-settings.ts";
import { entryOf } from "../settings/tables.ts";
import { decisionRouteOf } from "../sources/decision-route.ts";
import { ENV_PROVIDER_ID } from "../sources/environment-source.ts";
import { imageRouteOf } from "../sources/image-route.ts";
import { providerDisplayLabel } from "../sources/labels.ts";
import { knownModels, type Selection, SUBSCRIPTION_SOURCE_ID, type UsableSource } from "../sources/selection.ts";

/** Of a key they tell only that it is there. */
export function sourceViews(settings: ModelSettings, selection: Selection): SourceView[] {
  const subscription = selection.source(SUBSCRIPTION_SOURCE_ID);
  // The subscription comes from the selection and goes last, if there is one. Taking the key out
  // in the parameter list keeps it out of the spread. An empty key makes a source usable but not
  // has_key, and a missing one makes it neither.
  return [...settings.sources(), ...(subscription ? [subscription] : [])].map(({ key, ...source }) => ({
    ...source,
    label: providerDisplayLabel(source),
    has_key: Boolean(key),
    usable: key !== undefined,
    from_environment: source.id === ENV_PROVIDER_ID,
    test: entryOf(selection.document.tests, source.id),
  }));
}

/**
 * The default is what was chosen and may be undefined, while effective_default names what the
 * selection settles on. Without any source there is none to name.
 */
export function defaultsView(selection: Selection, now: string): DefaultsView {
  const { document, sources } = selection;
  const {
    default: chosen,
    by_purpose = {},
    budget = {},
    fallback_cloud = false,
    source_order = [],
  } = document.defaults;
  const { route, native, modelId } = decisionRouteOf(selection);
  return {
    default: chosen,
    effective_default: sources.length > 0 ? priceKey(selection.defaultRef()) : undefined,
    by_purpose,
    budget,
    fallback_to_cloud: fallback_cloud,
    source_order,
    image: imageRouteOf(selection)?.using,
    decisions: { route, native, model: modelId },
    retired_swaps: retiredSwaps(document, now),
  };
}

/**
 * Goes through the known models of the source, so an enabled or locked id that is not among them
 * does not appear.
 */
export function enabledModelsView(selection: Selection, source: UsableSource): EnabledModelsView {
  const enabled = selection.selectedModels(source);
  const locked = selection.lockedModels(source);
  const notice = entryOf(selection.document.enabled_models, source.id)?.notice;
  const models = knownModels(source).map((id) => ({
    id,
    enabled: enabled.includes(id),
    locked: locked.includes(id),
    vendor: vendorOfModel(id),
    official_price_cny: officialPriceCny(id, { fx: CNY_RATES }),
  }));
  return { provider_id: source.id, models, notice };
}
