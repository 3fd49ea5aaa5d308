// What other features may import, besides `feature.ts`.
export { positionOf } from "./position-of.ts";
