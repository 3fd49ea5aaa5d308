import type { Session } from "@quorvane-ai/kiv-session";
import { type Context, FiberState } from "@quorvane-ai/trellon";

/** The way to a projection's state for the plugin that registered it. */
export interface ProjectionHandle<State> {
  /** The state after all events of the session. Readers don't change it. */
  stateOf(session: Session): State;
}

/** Call it to take the registration back; await it for the handle. */
export type ProjectionRegistration<State> = (() => Promise<void>) &
  Pick<Promise<ProjectionHandle<State>>, "then" | "catch" | "finally">;

/** A failure that nobody waits for is logged, unless the owner is being disposed. */
export function projectionRegistration<State>(
  owner: Context,
  release: () => Promise<void>,
  ready: Promise<ProjectionHandle<State>>,
): ProjectionRegistration<State> {
  let isObserved = false;
  const observed = (): typeof ready => {
    isObserved = true;
    return ready;
  };
  ready.catch((error: unknown) => {
    setImmediate(() => {
      const { state } = owner.fiber;
      if (!isObserved && (state === FiberState.loading || state === FiberState.active)) owner.logger.error(error);
    });
  });
  const awaitable: Pick<typeof ready, "then" | "catch" | "finally"> = {
    // oxlint-disable-next-line unicorn/no-thenable -- one value serves those who release and those who wait.
    then: (onReady, onFailure) => observed().then(onReady, onFailure),
    catch: (onFailure) => observed().catch(onFailure),
    finally: (onSettled) => observed().finally(onSettled),
  };
  return Object.assign(() => release(), awaitable);
}
