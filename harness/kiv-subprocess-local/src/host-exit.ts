/** Signals that end a process which doesn't listen to them, without its exit event. */
const ENDING_SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"] as const;

const kills = new Set<() => void>();

/** Calls `kill` when the harness's process ends in any way that lets it. It must not wait for anything. */
export function onHostExit(kill: () => void): () => void {
  // A fresh closure, so that every call has its own entry.
  const entry = (): void => kill();
  if (kills.size === 0) listen();
  kills.add(entry);
  return () => {
    if (kills.delete(entry) && kills.size === 0) unlisten();
  };
}

/** Before all others: an exit listener may end the process for good, and one that listens once is gone when it has run. */
function listen(): void {
  process.prependListener("exit", killAll);
  for (const signal of ENDING_SIGNALS) process.prependListener(signal, endBySignal);
}

function unlisten(): void {
  process.off("exit", killAll);
  for (const signal of ENDING_SIGNALS) process.off(signal, endBySignal);
}

function killAll(): void {
  for (const kill of kills) kill();
}

/** Does what the system would have done without a listener. Where another one listens, the end is up to that one. */
function endBySignal(signal: NodeJS.Signals): void {
  if (process.listenerCount(signal) > 1) return;
  killAll();
  unlisten();
  process.kill(process.pid, signal);
}
