/*
 * Registers the models feature: which of its files belong to a brand, the machine or all brands,
 * what one server shares, and how a brand's module is built. Installing awaits the shared
 * subscription and hands it to createModels. The routes then reach that module's desk through the
 * actor, or the shared subscription directly. The larger modules are imported inside the
 * functions, so registering the feature doesn't load them.
 */
import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import {
  BRANDS_FILE,
  BRANDS_SHARE,
  MODELS_FILE,
  RATE_CARD_FILE,
  SUBSCRIPTION_CHOICES_FILE,
  SUBSCRIPTION_FILE,
} from "./files.ts";
import type { Models } from "./models.ts";
import type { Subscription } from "./subscription/subscription.ts";

/** A subscription is its person's in every brand, so the server has them once. They load on first need. */
type Shared = { subscription(): Promise<Subscription> };

/** A brand's model sources, and the gateway through which every model call of the brand goes. */
export const models: Feature<Models, Shared> = defineFeature({
  name: "models",
  files: {
    [MODELS_FILE]: { of: "brand" },
    [BRANDS_FILE]: { of: "shared", brandShare: BRANDS_SHARE },
    [RATE_CARD_FILE]: { of: "machine" },
    [SUBSCRIPTION_FILE]: { of: "shared", cloud: false },
    [SUBSCRIPTION_CHOICES_FILE]: { of: "shared" },
  },
  start(server) {
    let opened: Subscription | undefined;
    server.onStop(() => opened?.close());
    return {
      async subscription() {
        const { Subscription } = await import("./subscription/subscription.ts");
        // No await lies between this check and the assignment, so callers that overlap during the
        // import still get one instance, which is the one that onStop closes.
        opened ??= new Subscription(server);
        await opened.loadCatalogue();
        return opened;
      },
    };
  },
  async install(brand) {
    const { createModels } = await import("./models.ts");
    return createModels(brand, models, await brand.server.shared(models).subscription());
  },
  paths: ["/v1/models"],
  async routes(moduleOf, server): Promise<Route[]> {
    const { modelRoutes } = await import("@plenvaro/api/routes/models/models");
    const { subscriptionRoutes } = await import("@plenvaro/api/routes/models/subscription");
    return [
      ...modelRoutes(async (actor) => (await moduleOf(actor)).desk),
      ...subscriptionRoutes(() => server.shared(models).subscription()),
    ];
  },
  assistant: {
    // Each call peeks again, so the answer is undefined where no module is found and follows one
    // that is installed later.
    cloud: (brand) => ({
      rateCard: () => brand.peek(models)?.rateCard(),
      rateBase: () => brand.peek(models)?.rateBase(),
    }),
  },
});
