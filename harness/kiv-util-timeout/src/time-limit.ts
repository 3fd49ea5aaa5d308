import { MAX_TIMER_DELAY_MS } from "./max-timer-delay.ts";
import { TimeoutReason } from "./timeout-reason.ts";

/** Its signal fires when time runs out or the outer signal fires. Whoever made it disposes it, best with `using`. */
export interface TimeLimit extends Disposable {
  readonly signal: AbortSignal;
}

export interface IdleWatchdog extends TimeLimit {
  /** A sign of life: the time starts anew. */
  pulse(): void;
}

/** Limits a whole operation. When time runs out, the signal's reason is a `TimeoutReason` with `code`. */
export function deadline(outer: AbortSignal | undefined, ms: number, code: string): TimeLimit {
  return idleWatchdog(outer, ms, code);
}

/** Limits the silence between two signs of life, however long the whole takes. */
export function idleWatchdog(outer: AbortSignal | undefined, ms: number, code: string): IdleWatchdog {
  const controller = new AbortController();
  let timer: NodeJS.Timeout | undefined;
  let ended = false;

  const end = (): void => {
    ended = true;
    clearTimeout(timer);
    outer?.removeEventListener("abort", followOuter);
  };
  const followOuter = (): void => {
    end();
    controller.abort(outer?.reason);
  };
  const expire = (): void => {
    end();
    controller.abort(new TimeoutReason(code, ms));
  };
  const pulse = (): void => {
    if (ended) return;
    clearTimeout(timer);
    timer = setTimeout(expire, Math.min(ms, MAX_TIMER_DELAY_MS));
  };

  if (outer?.aborted) followOuter();
  else outer?.addEventListener("abort", followOuter, { once: true });
  pulse();
  return { signal: controller.signal, pulse, [Symbol.dispose]: end };
}
