import { AsyncLocalStorage } from "node:async_hooks";

/** Who calls. Other kinds than "owner" add what identifies them. */
export interface Principal {
  readonly kind: string;
}

/** A remote call while it runs. The gateway fills the record. */
export interface RemoteInvocation {
  readonly request: {
    readonly namespace: string;
    readonly method: string;
    readonly peer: { readonly principal: Principal };
  };
  /** Aborts when the caller gives up. */
  readonly signal: AbortSignal;
  /** True as soon as `close` was called: what the call left running is no part of it. */
  readonly closed: boolean;
  close(): Promise<void>;
}

const running = new AsyncLocalStorage<RemoteInvocation>();

/** Runs `fn`, and all it waits for, as part of the invocation. A stream's steps need it one by one. */
export function runInvocation<T>(invocation: RemoteInvocation, fn: () => T): T {
  return running.run(invocation, fn);
}

export function currentInvocation(): RemoteInvocation | undefined {
  const invocation = running.getStore();
  return invocation?.closed === true ? undefined : invocation;
}

/** The caller whose rights limit the call. None for the owner, and outside a remote call. */
export function principalOf(invocation: RemoteInvocation | undefined): Principal | undefined {
  const principal = invocation?.request.peer.principal;
  return principal?.kind === "owner" ? undefined : principal;
}
