/** Sessions may have to reach a slow disk. */
const PROCESS_SHUTDOWN_TIMEOUT_MS = 10_000;

export interface ProcessShutdown {
  /** Whether somebody has asked for the end. */
  readonly isEnding: boolean;
  /** Stops everything, then lets the process end with this status. Settles when all is stopped. */
  shutdown(code: number): Promise<void>;
  /** The same at a person's wish: the process ends right after, and at once when asked a second time. */
  interrupt(code: number): void;
}

/** Ends the process once, with the status of the first call, however many ask for it and whatever hangs. */
export function createProcessShutdown(
  dispose: () => Promise<void>,
  forceExit: (code: number) => void = (code) => process.exit(code),
  complete: (code: number) => void = (code) => void (process.exitCode = code),
  timeoutMs = PROCESS_SHUTDOWN_TIMEOUT_MS,
): ProcessShutdown {
  let disposal: Promise<void> | undefined;
  let timer: NodeJS.Timeout | undefined;
  let isCompleted = false;
  let isForced = false;

  const force = (code: number): void => {
    clearTimeout(timer);
    if (isForced) return;
    isForced = true;
    forceExit(code);
  };
  const finish = (code: number): void => {
    clearTimeout(timer);
    if (isCompleted || isForced) return;
    isCompleted = true;
    complete(code);
  };
  const start = async (code: number, end: (code: number) => void): Promise<void> => {
    timer = setTimeout(force, timeoutMs, code);
    // Whoever asks is often part of what is being stopped.
    await Promise.resolve();
    try {
      await dispose();
    } catch {
      // The framework has logged what failed; the status is all that is left to tell.
      force(code);
      return;
    }
    end(code);
  };

  return {
    get isEnding() {
      return disposal !== undefined;
    },
    shutdown: (code) => (disposal ??= start(code, finish)),
    interrupt(code) {
      if (disposal) force(code);
      else disposal = start(code, force);
    },
  };
}
