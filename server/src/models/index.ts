// What other features may import, besides `feature.ts`.
export { MODELS_FILE, RATE_CARD_FILE } from "./files.ts";
export { NO_MODEL_MESSAGE } from "./no-model.ts";
export { cloudModelsIn, readCache } from "./prices/rate-card.ts";
export { cloudSourceAt } from "./sources/cloud-source.ts";
export { SETTINGS_FORM } from "./settings/settings-document.ts";
