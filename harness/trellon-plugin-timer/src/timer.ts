import { assertTimeoutMs } from "@quorvane-ai/kiv-util-timeout";
import { type Context, Service } from "@quorvane-ai/trellon";

declare module "@quorvane-ai/trellon" {
  interface Context {
    timer: TimerService;
  }
}

/** Timers that end with the plugin that started them. A delay that the runtime would cut to nothing is refused. */
export class TimerService extends Service {
  constructor(ctx: Context) {
    super(ctx, "timer");
  }

  /** Calls back once. The function returned calls it off. */
  setTimeout(callback: () => void, delay: number): () => Promise<void> {
    assertTimeoutMs(delay, "delay");
    const cancel = this.ctx.effect(() => {
      const timer = setTimeout(() => {
        void cancel();
        callback();
      }, delay);
      return () => clearTimeout(timer);
    }, "timer.setTimeout()");
    return cancel;
  }

  /** Calls back again and again until the function returned is called. */
  setInterval(callback: () => void, delay: number): () => Promise<void> {
    assertTimeoutMs(delay, "delay");
    return this.ctx.effect(() => {
      const timer = setInterval(callback, delay);
      return () => clearInterval(timer);
    }, "timer.setInterval()");
  }
}
