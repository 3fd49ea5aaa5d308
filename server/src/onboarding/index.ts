// What other features may import, besides `feature.ts`.
export { isWebAddress } from "./profile/facts.ts";
export { TRANSLATED_FACTS, type TranslatedFact } from "./profile/company-locales.ts";
