// What other features may import, besides `feature.ts`.
export { askedButEmpty } from "./asked-facts.ts";
export { referencedByCards } from "./reply-cards/card-references.ts";
