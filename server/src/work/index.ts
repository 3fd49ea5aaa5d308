// What other features may import, besides `feature.ts`.
export { actingUnder } from "./access.ts";
