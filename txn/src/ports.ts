import type {
  ApprovalInput,
  ApprovalItem,
  ChangeRecord,
  EventEnvelope,
  ExecutionResult,
  JsonValue,
  OutwardCheck,
  Routing,
} from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import type { TxnPolicy } from "./policy.ts";
import type { SqliteTxnStore } from "./store/txn-store.ts";

type Awaitable<T> = T | Promise<T>;

/** Examines text that would leave the house. Gives nothing for a card that has none. */
export interface OutwardChecker {
  check(input: Pick<ApprovalInput, "kind" | "payload">): Awaitable<OutwardCheck | undefined>;
  /** Examines another payload for a card, against what the card was made from. */
  recheck(item: ApprovalItem, payload?: JsonValue): Awaitable<OutwardCheck | undefined>;
}

/** Finds the people who are responsible for a card. */
export interface ApprovalDirectory {
  scopeManager(item: Pick<ApprovalItem, "workspace_id" | "role_id" | "proposer">): Awaitable<string>;
  owner(workspace_id: string): Awaitable<string>;
  /** False where everybody decides their own cards. */
  approvalFlow?(workspace_id: string): Awaitable<boolean>;
  /** Has the first word on every new card, those of staged changes too. It may give the proposal's own routing back. */
  routingOf?(input: ApprovalInput): Awaitable<Routing>;
}

/** Looks at a proposal that the precheck let through, which may take its time. Nothing for one that it has no say in. */
export type ProposalGate = (input: ApprovalInput) => Awaitable<GateCase | undefined>;

/** Both are called in the step that writes the card, so no other proposal comes between them. A throw leaves no card. */
export interface GateCase {
  /** The proposal with the gate's verdict. */
  judge(input: ApprovalInput): ApprovalInput;
  /** Gets the card as the bus decided it, before anything is applied. */
  record?(item: ApprovalItem): void;
}

export interface ApplyOptions {
  /** Doesn't wait until the approval can no longer be taken back. A time that the card itself sets still holds. */
  skip_cancel_window?: boolean;
  /** The instant by which to judge what is due. The clock's when nothing is said. */
  now?: string;
}

export interface ExecutionOptions extends Pick<ApplyOptions, "skip_cancel_window"> {
  /** The same for every attempt at one card or change. */
  idempotency_key: string;
  /** Grows with every holder of the target's lock. A holder that sees a greater one has lost the lock. */
  fencing_token: number;
  /** Fires when nobody waits for the answer any more. */
  signal: AbortSignal;
}

/** The halt began before anything was sent. The draft is approved again, and no attempt is recorded. */
export interface HeldBack {
  status: "held";
}

/** What the target and the mandate of a change look like now. */
export interface CurrentFacts {
  record_version?: string;
  /** By `mandateHash`. */
  mandate_hash: string;
}

/** What an expiry hook gets to see of a new card. */
export type ExpiryTarget = Pick<
  ApprovalItem,
  "workspace_id" | "kind" | "role_id" | "proposer" | "payload" | "created_at"
>;

export interface TxnOptions {
  clock?: Clock;
  /** Gives numbers from 0 up to, not including, 1, for ids. */
  random?: () => number;
  sampler?: () => number;
  store?: SqliteTxnStore;
  policy?: Partial<TxnPolicy>;
  /**
   * Takes the events in the order in which they happened. One that a crash kept from being noted as taken comes again,
   * with the same id. It must not await a call into this package: that would deadlock.
   */
  eventSink: (event: EventEnvelope) => Awaitable<unknown>;
  /** A time, null for a card that never expires, or nothing for the usual time. */
  expiryFor?: (card: ExpiryTarget) => string | null | undefined;
  outward?: OutwardChecker;
  directory?: ApprovalDirectory;
  gate?: ProposalGate;
  /** Sends an approved draft. Like `applyChange` it occupies an apply slot, so it must not wait for another card's apply. */
  deliver: (item: ApprovalItem, options: ExecutionOptions) => Promise<ExecutionResult | HeldBack>;
  /** Carries out an approved change. */
  applyChange: (change: ChangeRecord, options: ExecutionOptions) => Promise<ExecutionResult>;
  currentOf: (change: ChangeRecord) => Awaitable<CurrentFacts>;
  /** Whether somebody else applies the card when its time has come. */
  timedElsewhere?: (item: ApprovalItem) => boolean;
  /** Whether the halt holds the card back. It stays approved, and is applied by the first pass after the halt is lifted. */
  isHeld?: (item: ApprovalItem) => boolean;
  /** Takes the failures that reach no caller, because the work is tried again later. Without it they are process warnings. */
  report?: (error: unknown) => void;
}
