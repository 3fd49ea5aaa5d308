// What other features may import, besides `feature.ts`.
export { isWebAddress } from "./profile/facts.ts";
