export interface FusedSignal extends Disposable {
  readonly signal: AbortSignal;
}

/** A signal that fires with the first of two, for the same reason. If both have fired, the wrapper's reason counts. */
export function fuseToolSignals(caller: AbortSignal, wrapper: AbortSignal): FusedSignal {
  if (caller === wrapper) return { signal: caller, [Symbol.dispose]: () => {} };
  const controller = new AbortController();
  const sources = [wrapper, caller];
  const dispose = (): void => {
    for (const source of sources) source.removeEventListener("abort", follow);
  };
  const follow = (): void => {
    dispose();
    controller.abort(sources.find((source) => source.aborted)?.reason);
  };
  if (sources.some((source) => source.aborted)) follow();
  else for (const source of sources) source.addEventListener("abort", follow, { once: true });
  return { signal: controller.signal, [Symbol.dispose]: dispose };
}
