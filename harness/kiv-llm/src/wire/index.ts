// What all clients of model providers share, whichever protocol they speak. None of it loads the plugin framework.
export { ErrorSanitizer } from "./error-sanitizer.ts";
export { retryAfterMs } from "./retry-after.ts";
export { WireCallIds, wireToolName } from "./tool-identity.ts";
export { wellFormedJson } from "./well-formed-json.ts";
