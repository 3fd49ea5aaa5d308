/*
 * Translates a selection into the policy that the gateway works by: the default model, the models
 * by purpose, the prices, the budget and the fallbacks between sources. Prices are kept by source
 * and model together, so the same model can cost something in one source and nothing in another.
 * The decision model gets its price here too, from the same route that the decision provider
 * follows.
 */
import {
  type GatewayPolicy,
  type ModelPrice,
  type ModelRef,
  priceKey,
  type SourceFallback,
} from "@plenvaro/model-gateway";
import { priceHit } from "../prices/source-prices.ts";
import { decisionRouteOf } from "./decision-route.ts";
import { providerDisplayLabel } from "./labels.ts";
import { hasOwnKey, refOf, type Selection, STUB_REF, type UsableSource } from "./selection.ts";

const FREE: ModelPrice = { in: 0, out: 0, cached: 0 };
const STUB_PRICES = { [priceKey(STUB_REF)]: FREE };
const DECISION_PRICE: ModelPrice = { in: 0.1, out: 0, cached: 0.1 };

export function policyOf(selection: Selection): GatewayPolicy {
  const { by_purpose = {}, budget = {} } = selection.document.defaults;
  // A purpose whose stored id no longer resolves is left out instead of failing the whole policy.
  const purposes = Object.entries(by_purpose).flatMap(([purpose, id]): [string, ModelRef][] => {
    const ref = selection.resolve(id);
    return ref ? [[purpose, ref]] : [];
  });
  return {
    default: selection.defaultRef(),
    ...(purposes.length > 0 && { by_purpose: Object.fromEntries(purposes) }),
    prices: pricesOf(selection),
    budget,
    ...(selection.sources.length > 0 && { source_fallback: sourceFallbackOf(selection) }),
  };
}

function pricesOf(selection: Selection): Record<string, ModelPrice> {
  // A copy, because the loop below writes into it and STUB_PRICES is shared by all calls.
  const prices = { ...STUB_PRICES };
  for (const source of selection.sources) {
    for (const model of selection.selectedModels(source)) {
      prices[priceKey(refOf(source, model))] = priceOfModel(selection, source, model);
    }
  }
  const route = decisionRouteOf(selection);
  // Has to come after the loop: `??=` fills in the price only if the selection hasn't already set
  // one for this model, and a price of zeros counts as set.
  if (route.native) prices[priceKey({ provider: route.providerId, model: route.modelId })] ??= DECISION_PRICE;
  return prices;
}

/** The user's prices are those of the main model. The others cost them money too, and budgets have to see it. */
function priceOfModel({ document }: Selection, source: UsableSource, model: string): ModelPrice {
  // A price that isn't set counts as 0. A main model with only price_in at 2 therefore costs 2 for
  // input and nothing for output or cached input.
  const { price_in = 0, price_out = 0, price_cached = 0 } = source;
  if (model === source.model) return { in: price_in, out: price_out, cached: price_cached };
  // A source without a key of its own isn't looked up, so its further models cost nothing here.
  // The same goes for a model that the price lists don't know.
  const hit = hasOwnKey(source) ? priceHit(source.base_url, model, document.pricing) : undefined;
  return hit ? { in: hit.in, out: hit.out, cached: hit.cached } : FREE;
}

/**
 * The cloud is only the target `to` and never stands in `own`. Each own source is in either
 * `relogin` or `keys`, depending on whether it has its own key.
 */
function sourceFallbackOf(selection: Selection): SourceFallback {
  const sources = selection.ordered();
  const cloud = sources.find(({ kind }) => kind === "plenvaro_cloud");
  const own = sources.filter(({ kind }) => kind !== "plenvaro_cloud");
  return {
    ...(cloud && { to: refOf(cloud) }),
    own: own.map((source) => refOf(source)),
    enabled: selection.document.defaults.fallback_cloud ?? false,
    relogin: own.filter((source) => !hasOwnKey(source)).map(({ id }) => id),
    keys: own.filter(hasOwnKey).map(({ id }) => id),
    labels: Object.fromEntries(own.map((source) => [source.id, providerDisplayLabel(source)])),
  };
}
