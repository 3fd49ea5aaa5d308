// What other features may import, besides `feature.ts`.
export { askedButEmpty } from "./asked-facts.ts";
export { holderOfRole } from "./inbound/desks.ts";
export { replyAddressOf } from "./outbound/reply-target.ts";
export { referencedByCards } from "./reply-cards/card-references.ts";
