import type { AppReady } from "@quorvane-ai/kiv-app-boot";

export interface AppReadyLatch {
  readonly service: AppReady;
  /** Says that everything has started. Only the first call counts. */
  readonly commit: () => void;
}

export function createAppReady(): AppReadyLatch {
  let isReady = false;
  const waiting = new Set<() => void>();
  return {
    service: {
      onReady(listener) {
        if (isReady) {
          listener();
          return () => undefined;
        }
        // Its own function, so that a listener added twice is called twice.
        const entry = (): void => listener();
        waiting.add(entry);
        return () => void waiting.delete(entry);
      },
    },
    commit() {
      isReady = true;
      const listeners = [...waiting];
      waiting.clear();
      for (const listener of listeners) listener();
    },
  };
}
