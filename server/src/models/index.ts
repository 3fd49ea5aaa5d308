// What other features may import, besides `feature.ts`.
export { MODELS_FILE } from "./files.ts";
export { NO_MODEL_MESSAGE } from "./no-model.ts";
export { SETTINGS_FORM } from "./settings/settings-document.ts";
