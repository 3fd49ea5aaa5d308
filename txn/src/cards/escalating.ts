/*
 * Brings open cards before other people, either up a chain of tiers when they have waited too long
 * or from one recipient to another. `escalate` finds the due tier and asks the directory for its
 * person outside any commit, then `escalateTo` checks the tier again inside one before it writes.
 * The list `escalated_at` drives this: its last entry starts the next wait, and its length picks
 * the next tier. `reroute` replaces a recipient and leaves that list alone.
 */
import {
  isOpenApproval,
  OPEN_APPROVAL_STATES,
  type ApprovalItem,
  type Recipient,
  type RecipientVia,
} from "@plenvaro/contracts";
import { aboutCard, TXN_ACTOR } from "../announcing.ts";
import { businessHoursBetween, hoursBetween } from "./business-hours.ts";
import { appendEscalationStep, escalationTierHeldBy } from "./escalation-trail.ts";
import { currentSnapshot } from "../execution/execution-snapshot.ts";
import { deliver, route } from "./routing.ts";
import type { TxnRuntime } from "../runtime.ts";

/** Escalates every open card that has waited too long. One that fails is reported, and stays due for the next sweep. */
export async function escalate(runtime: TxnRuntime, at: string = runtime.now()): Promise<ApprovalItem[]> {
  const { directory } = runtime.opts;
  if (!directory) return [];
  const escalated: ApprovalItem[] = [];
  for (const item of runtime.store.listApprovals({ state: OPEN_APPROVAL_STATES })) {
    const tier = dueTier(runtime, item, at);
    if (tier === undefined) continue;
    try {
      // Every tier other than "scope_manager" goes to the owner of the workspace.
      const to = await (tier === "scope_manager" ? directory.scopeManager(item) : directory.owner(item.workspace_id));
      const next = await escalateTo(runtime, item.id, tier, to, at);
      if (next) escalated.push(next);
    } catch (error) {
      runtime.report(error);
    }
  }
  return escalated;
}

/** The tier whose turn it is, when the card has waited since it was handed out or escalated last. */
function dueTier(
  { policy }: TxnRuntime,
  { routing, deliveries, created_at }: ApprovalItem,
  at: string,
): string | undefined {
  const { after_hours, business_hours, chain, escalated_at } = routing.escalation;
  // With `after_hours` 4 and plain hours, a card escalated once at 10:00 is due again at 14:00,
  // for `chain[1]`. When each tier of the chain has had its turn, the index lies past the end and
  // the card is never due again.
  const since = escalated_at.at(-1) ?? deliveries.at(-1)?.sent_at ?? created_at;
  const waited = business_hours ? businessHoursBetween(since, at, policy.tz_offset_minutes) : hoursBetween(since, at);
  return waited >= after_hours ? chain[escalated_at.length] : undefined;
}

function escalateTo(
  runtime: TxnRuntime,
  id: string,
  tier: string,
  to: string,
  at: string,
): Promise<ApprovalItem | undefined> {
  return runtime.commit((announce) => {
    const item = runtime.store.getApproval(id);
    // The card may have been decided or revised while the directory was being asked.
    if (!item || !isOpenApproval(item) || dueTier(runtime, item, at) !== tier) return undefined;
    const { routing } = item;
    // A person who already has the card is neither listed nor sent it twice. The step still
    // counts, so the next wait starts and the chain moves on.
    const added = !routing.recipients.some(({ person }) => person === to);
    routing.escalation.escalated_at.push(at);
    if (added) routing.recipients.push({ person: to, via: "escalation" });
    // The earlier holder of the tier is looked up before the new step joins the trail. Afterwards
    // the lookup would find `to` itself.
    appendEscalationStep(item, { tier, to, handover_from: escalationTierHeldBy(item, tier), added, at });
    announce("approval.escalated", { ...aboutCard(item), actor: TXN_ACTOR, payload: { tier, to } });
    return deliver(runtime, announce, { ...item, updated_at: runtime.now() }, added ? [to] : []);
  });
}

export interface Reroute {
  from: string;
  to: string;
  via: RecipientVia;
  reason: string;
}

/** Moves an open card from one person to another. */
export async function reroute(
  runtime: TxnRuntime,
  id: string,
  { from, to, via, reason }: Reroute,
): Promise<ApprovalItem | undefined> {
  return runtime.commit((announce) => {
    const item = runtime.store.getApproval(id);
    if (!item || !isOpenApproval(item) || !item.routing.recipients.some(({ person }) => person === from)) {
      return undefined;
    }
    // If the card was assigned to the person who leaves, it goes back to "pending" without an
    // assignee. Otherwise the state and the assignee stay.
    const isTheirs = item.routing.assignee === from;
    // `to` is filtered out together with `from`, so somebody who was a recipient already appears
    // once, with the new `via` and `reason`.
    const moved: ApprovalItem = {
      ...item,
      state: isTheirs ? "pending" : item.state,
      routing: {
        ...item.routing,
        assignee: isTheirs ? undefined : item.routing.assignee,
        recipients: [
          ...item.routing.recipients.filter(({ person }) => person !== from && person !== to),
          { person: to, via, reason } satisfies Recipient,
        ],
      },
    };
    // Has to follow the change of recipients, so that the snapshot is computed from the moved
    // card. Tokens that carry a different hash are then refused when somebody decides.
    moved.execution_snapshot = currentSnapshot(runtime, moved);
    announce("approval.rerouted", { ...aboutCard(item), actor: TXN_ACTOR, payload: { from, to, reason } });
    return route(runtime, announce, moved);
  });
}
