/*
 * Builds a complete transaction package for tests, with ports that write into plain arrays, so
 * that a test can read back what was published, reported, sent or carried out. openHouse passes a
 * manually advanced clock and those ports to createTxn, and the caller's options may replace them.
 * The input builders return valid proposals that a test varies by top-level field, and the staging
 * and deciding helpers take such proposals on through the ledger and the approvals.
 */
import type {
  ApprovalInput,
  ApprovalItem,
  ChangeInput,
  ChangeRecord,
  DecisionInput,
  EventEnvelope,
  ExecutionResult,
  Mandate,
} from "@plenvaro/contracts";
import { FixedClock } from "@plenvaro/kernel";
import { createTxn, mandateHash, type Txn, type TxnOptions } from "../src/index.ts";

/**
 * The same object goes into priceChange and into the hash that currentOf returns, so by default a
 * change meets the mandate it was staged under.
 */
export const MANDATE: Mandate = { caps: {} };

export interface House extends Txn {
  clock: FixedClock;
  events: EventEnvelope[];
  /** The failures that reached no caller. */
  reported: unknown[];
  /** The cards that were sent and the changes that were carried out. */
  sent: ApprovalItem[];
  carriedOut: ChangeRecord[];
  /** Decides as a person does who has the card before them. */
  decide(item: ApprovalItem, by: string, input?: Partial<DecisionInput>): Promise<ApprovalItem>;
}

/** The package with ports that note what reaches them. */
export function openHouse(options: Partial<TxnOptions> = {}): House {
  // Tests expect absolute times counted from this instant, so moving it breaks them.
  const clock = new FixedClock("2026-03-02T10:00:00.000Z");
  const events: EventEnvelope[] = [];
  const reported: unknown[] = [];
  const sent: ApprovalItem[] = [];
  const carriedOut: ChangeRecord[] = [];
  const done: ExecutionResult = { status: "ok", execution_id: "ex_1" };
  // Options replace ports whole: a test with its own eventSink leaves events empty. The policy is
  // merged by field, so sampling_share: 0.5 still keeps the 30 second window.
  const txn = createTxn({
    clock,
    eventSink: (event) => events.push(event),
    report: (error) => reported.push(error),
    directory: { scopeManager: () => "manager", owner: () => "owner" },
    deliver: async (item) => (sent.push(item), done),
    applyChange: async (change) => (carriedOut.push(change), done),
    currentOf: () => ({ mandate_hash: mandateHash(MANDATE) }),
    ...options,
    policy: { cancel_window_sec: 30, ...options.policy },
  });
  return {
    ...txn,
    clock: (options.clock as FixedClock | undefined) ?? clock,
    events,
    reported,
    sent,
    carriedOut,
    // The token comes from the stored card, because the item passed in may be an older version
    // whose token has been replaced.
    decide: (item, by, input) =>
      txn.approvals.decide(item.id, by, {
        decision_token: tokenOf(txn.approvals.get(item.id) ?? item, by),
        action: "approve",
        via: "workstation",
        ...input,
      }),
  };
}

/**
 * Passes over expired deliveries, which keep their old tokens, and gives an empty string when the
 * person has none that is sent.
 */
export function tokenOf(item: ApprovalItem, person: string): string {
  return item.deliveries.find(({ to, status }) => to === person && status === "sent")?.decision_token ?? "";
}

/**
 * Overrides replace top-level fields whole, so a test that alters one part of the routing has to
 * spread draft().routing itself.
 */
export function draft(over: Partial<ApprovalInput> = {}): ApprovalInput {
  return {
    workspace_id: "w1",
    kind: "outbound_draft",
    title: "An answer",
    summary: "An answer to a customer",
    payload: { body: { subject: "Your order", text: "It is on its way." } },
    proposer: { kind: "agent", id: "agent_1" },
    subject: { object: { type: "thread", id: "th_1" } },
    evidence: { source_events: [], provenance: { seen: [] } },
    routing: {
      recipients: [{ person: "ada", via: "role_holder" }],
      rule: "role_holder",
      escalation: { after_hours: 24, business_hours: false, chain: ["owner"], escalated_at: [] },
      separation_of_duties: false,
    },
    priority: "queue",
    ...over,
  };
}

/**
 * Level L1 leaves the card pending; tests that want the mandate to approve pass L2 or higher. From
 * 100 to 110 is a step of 10 percent, which exceeds a max_change_pct of 5.
 */
export function priceChange(over: Partial<ChangeInput> = {}): ChangeInput {
  return {
    workspace_id: "w1",
    kind: "set_price",
    target: { type: "variant", id: "v1" },
    before: { price: 100 },
    after: { price: 110 },
    risk_class: "low",
    created_by: { kind: "agent", id: "agent_1" },
    mandate: MANDATE,
    level: "L1",
    provenance: { seen: [] },
    approval: {
      title: "A new price",
      summary: "100 → 110",
      recipients: [{ person: "ada", via: "role_holder" }],
      proposer: { kind: "agent", id: "agent_1" },
      rule: "role_holder",
    },
    ...over,
  };
}

/** Stages a change, which has to succeed. */
export async function staged(house: House, over: Partial<ChangeInput> = {}) {
  const result = await house.ledger.stage(priceChange(over));
  // Throwing here also narrows the type, so callers can read change and approval without asking
  // for ok.
  if (!result.ok) throw new Error(result.message);
  return result;
}

export function typesOf(events: readonly EventEnvelope[]): string[] {
  return events.map(({ type }) => type);
}
