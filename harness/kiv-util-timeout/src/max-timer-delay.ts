/** The longest delay that the platform's timers hold, about 25 days. A longer one would fire at once. */
export const MAX_TIMER_DELAY_MS = 2 ** 31 - 1;
