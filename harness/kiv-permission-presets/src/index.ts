export { PermissionPresetService, PermissionPresetService as default } from "./permission-preset-service.ts";
export { applyPermissionEvent, type PermissionState, permissionProjection } from "./permission-state.ts";
export type { PresetOption, PresetSpec } from "./preset.ts";
