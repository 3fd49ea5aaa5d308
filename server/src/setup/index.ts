// What other features may import, besides `feature.ts`.
export { leakedLocalFacts, localizeCompanyFacts } from "./company-facts/localized-facts.ts";
export { OWNER_ONLY, SetupCardError, type SetupField, type SetupTarget } from "./setup-target.ts";
