import type { ModelChoice, ModelsPort } from "@plenvaro/api";
import {
  type Completion,
  type CompletionRequest,
  type Gateway,
  type ModelPrice,
  type ModelRef,
  priceKey,
} from "@plenvaro/model-gateway";
import type { Brand } from "../assembly/brand.ts";
import type { Feature } from "../assembly/feature.ts";
import { haltGuarded, liveBrand } from "../assembly/http/ports.ts";
import { BrandGateway } from "./brand-gateway.ts";
import { createModelsDesk } from "./desk/models-desk.ts";
import { openInheritance } from "./inheritance.ts";
import { type ChatTokens, creditsOfChat, type RateBase, type RateCard } from "./prices/rate-card.ts";
import { ModelSettings } from "./settings/model-settings.ts";
import { entryOf } from "./settings/tables.ts";
import { chatChoices, defaultRefFor, rateBase } from "./sources/choices.ts";
import { type DecisionRoute, decisionRouteOf } from "./sources/decision-route.ts";
import { type ImageRoute, imageRouteOf } from "./sources/image-route.ts";
import { STUB_REF } from "./sources/selection.ts";
import type { Subscription } from "./subscription/subscription.ts";

/** One small question outside a run, to the default model, without thinking. */
export type ModelFunction = (request: Omit<CompletionRequest, "model" | "thinking">) => Promise<Completion>;

/** Every answer is of this moment, and of the settings that hold for the brand: its own, or its company's. */
export interface Models {
  /** Whether any source can be used. Without one, say `NO_MODEL_MESSAGE`. */
  configured(): boolean;
  /** Its provider is "stub" while nothing is configured. For a person, a subscription is their own or none. */
  defaultRef(person_id?: string): ModelRef;
  /** Nothing unless a model was chosen for this purpose. */
  purposeRef(purpose: string): ModelRef | undefined;
  /** For the id of a choice, or a bare source id. Nothing for a model that can't be used now. */
  refOf(id: string): ModelRef | undefined;
  priceOf(ref: ModelRef): ModelPrice | undefined;
  /** For a person, without the subscription unless they have signed in to theirs. */
  chatChoices(person_id?: string): ModelChoice[];
  /** Both give nothing without a cloud source, or before its price list has been fetched. */
  rateCard(): RateCard | undefined;
  rateBase(): RateBase | undefined;
  /** What such a call of the default model costs. Nothing where it isn't paid with the cloud's credits. */
  chatCredits(tokens: ChatTokens): number | undefined;
  decisionRoute(): DecisionRoute;
  imageRoute(): ImageRoute | undefined;
  /** Guarded by the halt. It follows every later change of the settings, so it may be kept. */
  gateway(): Gateway;
  /** Nothing without a model: the caller then takes its own way. */
  modelFunction(): ModelFunction | undefined;
  /** The brand's own, also while it follows its company's. */
  readonly settings: ModelSettings;
  readonly desk: ModelsPort;
}

export async function createModels(
  brand: Brand,
  feature: Feature<Models>,
  subscription: Subscription,
): Promise<Models> {
  const settings = new ModelSettings(brand);
  const inheritance = await openInheritance(brand, feature, settings);
  const source = new BrandGateway(brand, inheritance, subscription);
  const gateway = haltGuarded(
    liveBrand(brand.server.brands, brand.id, () => source.gateway()),
    brand.halt,
  );
  const policy = () => source.setup().policy;

  return {
    settings,
    desk: createModelsDesk({ brand, settings, inheritance, source }),
    configured: () => source.setup().selection.sources.length > 0,
    defaultRef: (person_id) => defaultRefFor(source.setup(), person_id),
    purposeRef: (purpose) => entryOf(policy().by_purpose, purpose),
    refOf: (id) => source.setup().selection.resolve(id),
    priceOf: (ref) => entryOf(policy().prices, priceKey(ref)),
    chatChoices: (person_id) => chatChoices(source.setup(), person_id),
    rateCard: () => source.setup().rateCard(),
    rateBase: () => rateBase(source.setup()),
    chatCredits(tokens) {
      const { selection, rateCard } = source.setup();
      const { provider, model } = policy().default;
      const card = provider === selection.cloud()?.id ? rateCard() : undefined;
      return card && creditsOfChat(card, model, tokens);
    },
    decisionRoute: () => decisionRouteOf(source.setup().selection),
    imageRoute: () => imageRouteOf(source.setup().selection),
    gateway: () => gateway,
    modelFunction() {
      const model = policy().default;
      if (model.provider === STUB_REF.provider) return undefined;
      return async (request) => gateway.complete({ ...request, model, thinking: "off" });
    },
  };
}
