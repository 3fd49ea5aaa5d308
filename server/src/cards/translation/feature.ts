import type { Route } from "@plenvaro/api";
import type { TranslationPort } from "@plenvaro/api/routes/cards/lifecycle";
import { defineFeature, type Feature } from "../../assembly/feature.ts";

/** A card in the language of the person who decides it. The translation is kept on the card until its text changes. */
export const cardTranslation: Feature<TranslationPort> = defineFeature<TranslationPort>({
  name: "card-translation",
  install: async (brand) => (await import("./translator.ts")).createTranslator(brand),
  paths: ["/v1/approvals/:id/translation"],
  routes: async (portOf): Promise<Route[]> =>
    (await import("@plenvaro/api/routes/cards/lifecycle")).translationRoutes(portOf),
});
