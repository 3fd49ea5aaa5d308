import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { Clock } from "@plenvaro/core";
import { ChannelError } from "../delivery/channel-error.ts";
import type { MailboxStateStore } from "../delivery/stores/mailbox-state.ts";

export const DEFAULT_SCAN_LEASE_MS = 3 * MINUTE_MS;

/** The stored lease admits its own owner, so it doesn't keep two rounds of one process apart. This does. */
const roundsUnderWay = new WeakMap<MailboxStateStore, Set<string>>();

export interface LeaseTerms {
  state: MailboxStateStore;
  clock: Clock;
  key: string;
  owner?: string | undefined;
  ttl_ms?: number | undefined;
}

export interface ScanLease extends Disposable {
  readonly key: string;
  /** Call it between two steps of a round. Throws when the round must end: it was stopped, or another scanner took over. */
  renew(): void;
}

/** The right to read one mailbox; nothing while another round has it. */
export function claimScan(terms: LeaseTerms, signal: AbortSignal): ScanLease | undefined {
  const { state, clock, key, owner = `pid_${process.pid}`, ttl_ms = DEFAULT_SCAN_LEASE_MS } = terms;
  const underWay = roundsUnderWay.get(state) ?? new Set();
  roundsUnderWay.set(state, underWay);
  let claimed_ms = Date.parse(clock.now());
  if (underWay.has(key) || !state.claimScanLease(key, owner, claimed_ms, ttl_ms)) return undefined;
  underWay.add(key);

  return {
    key,
    renew() {
      signal.throwIfAborted();
      const now_ms = Date.parse(clock.now());
      if (now_ms - claimed_ms < ttl_ms / 3) return;
      if (!state.claimScanLease(key, owner, now_ms, ttl_ms)) {
        throw new ChannelError("conflict", "这只邮箱已由另一个进程接着收信，这一轮到此为止");
      }
      claimed_ms = now_ms;
    },
    [Symbol.dispose]() {
      underWay.delete(key);
      state.releaseScanLease(key, owner);
    },
  };
}
