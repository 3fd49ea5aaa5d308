import { HALT_SCOPES, isHalted, type HaltScope } from "./halt-scopes.ts";

export interface HaltSwitch {
  /** Whether this very scope is set. "all" stops the others without setting them. */
  on: boolean;
  /** As it was given in this process. */
  reason?: string;
}

export type HaltState = Record<HaltScope, HaltSwitch>;

/** The emergency brake. */
export interface Halt {
  /** True under "all" too. */
  isHalted(scope: HaltScope): boolean;
  state(): HaltState;
  /** Gives whether that changed anything. */
  set(scope: HaltScope, on: boolean, reason?: string): boolean;
}

export interface HaltOptions {
  /** Those that are on at first. */
  scopes?: readonly HaltScope[];
  /** Keeps the scopes that are to be on. When it throws, a scope is still set, but none is lifted. */
  save?: (scopes: HaltScope[]) => void;
}

export function createHalt({ scopes = [], save }: HaltOptions = {}): Halt {
  let active = HALT_SCOPES.filter((scope) => scopes.includes(scope));
  const reasons = new Map<HaltScope, string | undefined>();

  const switchOf = (scope: HaltScope): HaltSwitch => {
    const reason = reasons.get(scope);
    return { on: active.includes(scope), ...(reason !== undefined && { reason }) };
  };

  return {
    isHalted: (scope) => isHalted(active, scope),
    state: () => ({ all: switchOf("all"), model: switchOf("model"), outbound: switchOf("outbound") }),
    set(scope, on, reason) {
      const next = HALT_SCOPES.filter((other) => (other === scope ? on : active.includes(other)));
      const isChange = active.includes(scope) !== on;
      // A full disk must not keep anybody from halting, nor let a lifted halt come back at the next start.
      if (!on) save?.(next);
      active = next;
      if (isChange) reasons.set(scope, on ? reason : undefined);
      // Also without a change: a scope that the environment set is not in the file yet.
      if (on) save?.(next);
      return isChange;
    },
  };
}
