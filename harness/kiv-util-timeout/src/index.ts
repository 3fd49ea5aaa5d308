export { deadline, idleWatchdog, type TimeLimit, type IdleWatchdog } from "./time-limit.ts";
export { MAX_TIMER_DELAY_MS } from "./max-timer-delay.ts";
export {
  assertNonNegativeInteger,
  assertPositiveFinite,
  assertPositiveInteger,
  assertTimeoutMs,
  clampTimeout,
} from "./settings.ts";
export { timeoutOf, TimeoutReason } from "./timeout-reason.ts";
