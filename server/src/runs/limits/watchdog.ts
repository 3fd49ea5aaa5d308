export type WatchdogReason = "max_duration" | "idle_timeout";

export interface WatchdogOptions {
  maxMs: number;
  idleMs: number;
  onFire(reason: WatchdogReason): void;
}

export interface RunWatchdog {
  /** The run has shown a sign of life. */
  touch(): void;
  stop(): void;
  fired(): WatchdogReason | undefined;
}

/** Fires once at most: when the run has lasted too long, or has been silent for too long. */
export function createRunWatchdog(options: WatchdogOptions): RunWatchdog {
  let fired: WatchdogReason | undefined;
  let isStopped = false;
  const arm = (reason: WatchdogReason, ms: number) =>
    setTimeout(() => {
      fired = reason;
      stop();
      options.onFire(reason);
    }, ms).unref();
  const longest = arm("max_duration", options.maxMs);
  let idle = arm("idle_timeout", options.idleMs);

  function stop(): void {
    isStopped = true;
    clearTimeout(longest);
    clearTimeout(idle);
  }

  return {
    touch() {
      if (isStopped) return;
      clearTimeout(idle);
      idle = arm("idle_timeout", options.idleMs);
    },
    stop,
    fired: () => fired,
  };
}

const HEARTBEAT_MS = 15_000;
const LONGEST_CALL_MS = 600_000;

export interface HeartbeatOptions {
  touch(): void;
  everyMs?: number;
  /** A call that has been open for so long hangs, and no longer keeps its run alive. */
  maxMs?: number;
}

export interface ToolHeartbeat {
  start(call_id: string): void;
  end(call_id: string): void;
  stop(): void;
}

/** A run that waits for a tool is silent, but not stuck. */
export function createToolHeartbeat(options: HeartbeatOptions): ToolHeartbeat {
  const { everyMs = HEARTBEAT_MS, maxMs = LONGEST_CALL_MS } = options;
  const openSince = new Map<string, number>();
  let timer: NodeJS.Timeout | undefined;
  const tick = (): void => {
    if (openSince.values().some((since) => Date.now() - since < maxMs)) options.touch();
  };
  const restUnlessOpen = (): void => {
    if (openSince.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
  return {
    start(call_id) {
      openSince.set(call_id, Date.now());
      timer ??= setInterval(tick, everyMs).unref();
    },
    end(call_id) {
      openSince.delete(call_id);
      restUnlessOpen();
    },
    stop() {
      openSince.clear();
      restUnlessOpen();
    },
  };
}
