// What other features may import, besides `feature.ts`.
export { NO_MODEL_MESSAGE } from "./no-model.ts";
