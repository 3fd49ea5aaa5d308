import type { FollowedCards } from "@plenvaro/api";
import type { ApprovalItem } from "@plenvaro/contracts";
import type { CardExpirySettings } from "@plenvaro/contracts/cards";
import type { JsonFile } from "@plenvaro/core";
import {
  applyRegularly,
  createTxn,
  SqliteTxnStore,
  type ApprovalBusImpl,
  type ApprovalDirectory,
  type ChangeLedgerImpl,
  type ProposalGate,
  type Txn,
} from "@plenvaro/txn";
import type { Server } from "../assembly/server.ts";
import { createApprovalDirectory, type CardRouter } from "./approval-directory.ts";
import { bindCards, type BrandCards } from "./brand-cards.ts";
import type { ChangeKinds } from "./change-executor.ts";
import { changeKindsOf, joinExecutors } from "./execution/change-executors.ts";
import { createDeliveryChain } from "./execution/delivery-chain.ts";
import { markDemo } from "./execution/demo-mark.ts";
import { stampingEdits } from "./execution/draft-integrity.ts";
import { createExecutionFallback } from "./execution/execution-fallback.ts";
import { isExternalApproval } from "./execution/wiring.ts";
import { expiryUnder, normalizeCardExpiry } from "./expiry/expiry-settings.ts";
import { runApprovalHousekeeping, type HousekeepingDeps } from "./expiry/housekeeping.ts";
import { isDraftCard } from "./outward/draft-coverage.ts";
import { createOutwardHook } from "./outward/outward-hook.ts";

export const CARDS_FILE = "txn.sqlite";
export const EXPIRY_FILE = "card-expiry.json";

type Housekeeping = Pick<HousekeepingDeps, "remind">;

const APPLY_EVERY_MS = 1_000;
const HOUSEKEEPING_EVERY_MS = 60_000;

/** The cards of all brands: what `server.shared(cards)` gives. */
export interface Cards {
  of(workspace_id: string): BrandCards;
  /** From now on everybody reaches the bus through what `wrap` gives. For a later feature's `start`. */
  wrapBus(wrap: (bus: ApprovalBusImpl) => ApprovalBusImpl): void;
  /** The same for the ledger, through which changes are staged. */
  wrapLedger(wrap: (ledger: ChangeLedgerImpl) => ChangeLedgerImpl): void;
  /** For one later feature's `start`: it has a say in which drafts and changes do without a person. */
  gateBy(gate: ProposalGate): void;
  /** For one later feature's `start`. Unlike a wrapper of the bus, it also sees the cards of staged changes. */
  routeBy(router: CardRouter): void;
  /** For one later feature's `start`: the housekeeping's last step, which gives how many reminders went out. */
  remindBy(remind: Housekeeping["remind"]): void;
  /** For one later feature's `start`: decides the cards that go along with one that a person has just decided. */
  followBy(follow: Cards["followDecision"]): void;
  /** Nothing when no card followed. A failure is reported, and leaves the leader decided. */
  followDecision(leader: ApprovalItem): Promise<FollowedCards | undefined>;
  /** How many drafts and changes ended unknown and wait for a person to find out. */
  countUnknown(): number;
  /** Whether the person is, or once was, among the card's recipients. */
  hasReached(card_id: string, person_id: string): boolean;
  expirySettingsOf(workspace_id: string): JsonFile<CardExpirySettings>;
  readonly kinds: ChangeKinds;
  /** Knows no brands: for work of the whole server. */
  readonly txn: Txn;
}

export function startCards(server: Server): Cards {
  const store = new SqliteTxnStore(server.openStore(CARDS_FILE));
  server.onClose(() => store.outbox.close());
  // The data directory is locked, so whoever holds a target is dead: the first pass ends their cards as unknown.
  store.releaseAllApplyLocks();
  const kinds = changeKindsOf(server.features);
  const directory = createApprovalDirectory({
    assignments: server.roles.assignments,
    owner: (workspace_id) => (server.brands.forWorkspace(workspace_id).anchor() ?? server.startup).person_id,
  });
  const txn = wireTxn(server, store, kinds, directory);
  txn.approvals = stampingEdits(txn.approvals);
  const housekeeping: Housekeeping = {};
  runInBackground(server, txn, housekeeping);
  let follow: Cards["followDecision"] | undefined;
  return {
    txn,
    kinds,
    of: (workspace_id) => bindCards(txn, workspace_id),
    wrapBus: (wrap) => void (txn.approvals = wrap(txn.approvals)),
    wrapLedger: (wrap) => void (txn.ledger = wrap(txn.ledger)),
    gateBy: (gate) => void (txn.runtime.opts.gate = gate),
    routeBy: (router) => void Object.assign(directory, router),
    remindBy: (remind) => void (housekeeping.remind = remind),
    followBy: (given) => void (follow = given),
    followDecision: async (leader) =>
      follow?.(leader).catch((error: unknown) => {
        server.report("deciding the cards that follow", error);
        return undefined;
      }),
    countUnknown: () => store.index.countUnknown(),
    hasReached: (card_id, person_id) => store.index.hasReached(card_id, person_id),
    expirySettingsOf: (workspace_id) => expirySettingsOf(server, workspace_id),
  };
}

function wireTxn(server: Server, store: SqliteTxnStore, kinds: ChangeKinds, directory: ApprovalDirectory): Txn {
  const { clock, halt, mode, standIns } = server;
  const fallback = createExecutionFallback(mode, standIns.execution);
  const isHeld = (item: ApprovalItem): boolean =>
    halt.isHalted("all") || (halt.isHalted("outbound") && isExternalApproval(item, kinds));
  const { currentOf, applyChange } = joinExecutors(server, fallback);
  const ways = { deliver: createDeliveryChain(server, fallback, isHeld), applyChange };
  return createTxn({
    store,
    clock,
    ...(standIns.cancel_window_sec !== undefined && { policy: { cancel_window_sec: standIns.cancel_window_sec } }),
    eventSink: (event) => server.eventLog.append(event),
    report: (error) => server.report("applying an approved card", error),
    expiryFor: (card) => expiryUnder(expirySettingsOf(server, card.workspace_id).read(), card),
    outward: createOutwardHook({ now: () => clock.now(), isDraftCard: (item) => isDraftCard(item, kinds) }),
    directory,
    isHeld,
    currentOf,
    ...(mode === "demo" ? markDemo(ways, kinds) : ways),
  });
}

function runInBackground(server: Server, txn: Txn, housekeeping: Housekeeping): void {
  // Begun late, so that no card is due before every feature has started. It keeps a timer of its own,
  // on which passes overlap: one slow delivery must not hold up the cards that fall due meanwhile.
  server.onListening(() => {
    const report = (error: unknown): void => server.report("applying approved cards", error);
    server.onStop(applyRegularly(txn.executor, report, APPLY_EVERY_MS));
  });
  server.every("card housekeeping", HOUSEKEEPING_EVERY_MS, async () => {
    const { failed } = await runApprovalHousekeeping({ approvals: txn.approvals, ...housekeeping }, server.clock.now());
    for (const { step, error } of failed) server.report(`card housekeeping: ${step}`, error);
  });
}

function expirySettingsOf(server: Server, workspace_id: string): JsonFile<CardExpirySettings> {
  const form = { initial: { by_kind: {}, by_position: {} }, parse: normalizeCardExpiry };
  return server.brands.forWorkspace(workspace_id).openJsonFile(EXPIRY_FILE, form);
}
