import { isPromiseLike } from "@quorvane-ai/kiv-util-values/guards";
import { runEffect, type Disposer, type EffectResult } from "./effect-result.ts";
import { composeError, type RegistrationTrace } from "./failure-trace.ts";

export interface Effect {
  /** Undoes what was set up, the latest first, and waits for it. Further calls share the first one's outcome. */
  readonly dispose: () => Promise<void>;
  /** Settles when an asynchronous body is done; absent when everything is set up already. */
  readonly setup: Promise<void> | undefined;
}

export interface EffectOwner {
  readonly trace: RegistrationTrace;
  /** Whether the owner is still in the state in which the effect was registered. */
  readonly isCurrent: () => boolean;
  readonly report: (error: unknown) => void;
}

/** Runs the body. When it fails, what it had set up until then is undone. */
export function startEffect(body: () => EffectResult, owner: EffectOwner): Effect {
  const { trace } = owner;
  const disposers: Disposer[] = [];
  let undone: Promise<void> | undefined;
  let setup: Promise<void> | undefined;

  const undo = async (): Promise<void> => {
    if (setup) await setup.catch(() => undefined); // Reported by whoever waits for the setup.
    for (let disposer = disposers.pop(); disposer; disposer = disposers.pop()) {
      const pending = runDisposer(disposer, owner);
      if (pending) await pending;
    }
  };
  const dispose = (): Promise<void> => (undone ??= undo());

  try {
    setup = runEffect(body, {
      trace,
      collect: (disposer) => disposers.push(disposer),
      isCurrent: () => !undone && owner.isCurrent(),
    });
  } catch (error) {
    void dispose();
    throw error;
  }
  setup?.catch(dispose);
  return { dispose, setup };
}

/** A disposer that fails is reported and keeps no other from running. */
export function runDisposer(disposer: Disposer, { trace, report }: EffectOwner): Promise<void> | undefined {
  try {
    const result = composeError(disposer, trace);
    return isPromiseLike(result) ? Promise.resolve(result).then(() => undefined, report) : undefined;
  } catch (error) {
    report(error);
    return undefined;
  }
}
