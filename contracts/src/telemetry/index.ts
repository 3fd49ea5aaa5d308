export {
  type PropertyRule,
  type PropertyRules,
  TELEMETRY_ALLOW_LISTS,
  type TelemetryAllowLists,
} from "./allow-lists.ts";
export {
  createTelemetryFilter,
  passesRule,
  sanitizeGa4Event,
  sanitizeTelemetryProps,
  type TelemetryFilter,
  telemetryTestidOf,
} from "./filter.ts";
