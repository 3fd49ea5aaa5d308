export type { PlanModeConfig } from "./config.ts";
export { PlanModeController, PlanModeController as default } from "./plan-mode-controller.ts";
