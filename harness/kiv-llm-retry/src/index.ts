export { apply, inject, name } from "./plugin.ts";
export { cancellableDelay, retryDelayMs } from "./retry-delay.ts";
