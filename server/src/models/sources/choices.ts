/*
 * Turns the usable sources of a setup into the entries of the model chooser, one for each selected
 * model of a source, and finds the default model for a person. chatChoices filters and sorts the
 * sources, choiceOf fills in one entry, and declaredFacts adds what is known of a model without a
 * test. The subscription is personal, so chatChoices and defaultRefFor both ask whether the person
 * is signed in to it. Without a person id they skip that question.
 */
import type { ModelChoice } from "@plenvaro/api";
import { anthropicModelFacts, type ClientModelFacts, type ModelRef, priceKey } from "@plenvaro/model-gateway";
import { quorvaneThinkingOf, thinkingOptionsOf } from "../catalogue/thinking.ts";
import { vendorOfModel } from "../catalogue/vendors.ts";
import { creditRateOf, type RateBase, rateBaseOf, type RateCard } from "../prices/rate-card.ts";
import { entryOf } from "../settings/tables.ts";
import { providerDisplayLabel } from "./labels.ts";
import { refOf, SUBSCRIPTION_SOURCE_ID, type UsableSource } from "./selection.ts";
import type { Setup } from "./setup.ts";

/** The chooser's order. Sources of the same rank stay as they are stored. */
const RANKS: Record<UsableSource["kind"], number> = {
  plenvaro_cloud: 0,
  "openai-codex": 1,
  quorvane_account: 2,
  quorvane: 3,
  openai_compatible: 4,
  anthropic_compatible: 4,
};

/**
 * Has no entry for the "plenvaro" group, whose price is a credit rate from the card instead.
 */
const PAID_BY = { own: "own_key", subscription: "subscription" } as const;

export function chatChoices(setup: Setup, person_id?: string): ModelChoice[] {
  const { selection, subscription } = setup;
  // Read once, so that all entries of one list are priced from the same card.
  const card = setup.rateCard();
  return selection.sources
    .filter(({ id }) => id !== SUBSCRIPTION_SOURCE_ID || person_id === undefined || subscription.signedIn(person_id))
    .toSorted((one, other) => RANKS[one.kind] - RANKS[other.kind])
    .flatMap((source) => selection.selectedModels(source).map((model) => choiceOf(setup, source, model, card)));
}

export function rateBase({ selection, rateCard }: Setup): RateBase | undefined {
  const card = rateCard();
  const base = card && rateBaseOf(card, selection.cloud()?.model ?? "");
  return base && { model: base.model };
}

/** Where the default is the subscription, a person gets their own choice in it, or another source if they have none. */
export function defaultRefFor({ selection, policy, subscription }: Setup, person_id?: string): ModelRef {
  if (person_id === undefined || policy.default.provider !== SUBSCRIPTION_SOURCE_ID) return policy.default;
  if (!subscription.signedIn(person_id)) {
    const other = selection.ordered().find(({ id }) => id !== SUBSCRIPTION_SOURCE_ID);
    return other ? refOf(other) : policy.default;
  }
  // The person's choice counts only as long as the subscription is in the selection and still
  // offers that model. Otherwise the policy's default stands.
  const chosen = subscription.chosenModel(person_id);
  const offered = selection.source(SUBSCRIPTION_SOURCE_ID);
  return chosen && offered && selection.selectedModels(offered).includes(chosen)
    ? refOf(offered, chosen)
    : policy.default;
}

function choiceOf(setup: Setup, source: UsableSource, model: string, card: RateCard | undefined): ModelChoice {
  const group = source.kind === "plenvaro_cloud" ? "plenvaro" : source.kind === "openai-codex" ? "subscription" : "own";
  const facts = declaredFacts(setup, source, model);
  // A test result goes before the declared facts: a stored false gives "no" even where the facts
  // claim vision, because `??` passes over it only when it is missing. With neither, the answer is
  // "unknown".
  const sees = entryOf(entryOf(setup.selection.document.tests, source.id)?.vision, model) ?? facts?.vision;
  return {
    id: priceKey(refOf(source, model)),
    label: providerDisplayLabel(source),
    official: group === "plenvaro",
    vision: sees === undefined ? "unknown" : sees ? "yes" : "no",
    group,
    vendor: vendorOfModel(model),
    price: group === "plenvaro" ? card && creditRateOf(card, model, source.model) : { kind: PAID_BY[group] },
    thinking: facts?.efforts ? thinkingOptionsOf(facts.efforts) : quorvaneThinkingOf(model),
    context_window: facts?.context_window,
  };
}

/**
 * For the other kinds there are no facts, so their vision rests on the test alone and their
 * context window stays undefined.
 */
function declaredFacts({ subscription }: Setup, { kind }: UsableSource, model: string): ClientModelFacts | undefined {
  if (kind === "openai-codex") return subscription.catalog().find(({ id }) => id === model);
  return kind === "anthropic_compatible" ? anthropicModelFacts(model) : undefined;
}
