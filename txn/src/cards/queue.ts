/*
 * Lists the cards that concern one person and lets that person take one on or hand it back. The
 * list is worked out from the store at each call and writes nothing. Claiming moves a pending card
 * to in_review and names the assignee; releasing reverses both. State and assignee are written in
 * a single update, so that they stay in step.
 */
import {
  OPEN_APPROVAL_STATES,
  type ApprovalItem,
  type ApprovalPriority,
  type ApprovalState,
} from "@plenvaro/contracts";
import { aboutCard, personActor } from "../announcing.ts";
import { requireCard, updateCard } from "./cards.ts";
import { deciderIsLegitimate } from "./escalation-trail.ts";
import type { TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

export interface QueueFilter {
  workspace_id: string;
  person_id: string;
  /** "mine": also what the person claimed. "unclaimed": only what nobody did. */
  lane?: string;
  state?: readonly ApprovalState[];
  kind?: string;
  role_id?: string;
}

const RANK: Record<ApprovalPriority, number> = { immediate: 0, queue: 1, digest: 2 };

/** The cards that wait for a person, the most urgent first. */
export function queue(runtime: TxnRuntime, { person_id, lane, ...filter }: QueueFilter): ApprovalItem[] {
  const { state = OPEN_APPROVAL_STATES, ...rest } = filter;
  return runtime.store
    .listApprovals({ ...rest, state })
    .filter(({ routing: { recipients, assignee } }) => {
      const isRecipient = recipients.some(({ person }) => person === person_id);
      // A claim by somebody who isn't a recipient shows only in this lane. With no lane, or an
      // unknown one, all cards the person receives are listed, claimed or not.
      if (lane === "mine") return isRecipient || assignee === person_id;
      return isRecipient && (lane !== "unclaimed" || assignee === undefined);
    })
    .sort(byUrgency);
}

function byUrgency(a: ApprovalItem, b: ApprovalItem): number {
  // A later term counts only when the earlier ones are 0: an immediate card due tomorrow precedes
  // a queue card due today, as 0 - 1 is negative.
  return (
    RANK[a.priority] - RANK[b.priority] || dueMs(a) - dueMs(b) || Date.parse(a.created_at) - Date.parse(b.created_at)
  );
}

function dueMs({ due_at, expires_at, created_at }: ApprovalItem): number {
  // With neither a due date nor an expiry, a card counts as due since its creation.
  return Date.parse(due_at ?? expires_at ?? created_at);
}

export async function claim(runtime: TxnRuntime, id: string, by: string): Promise<ApprovalItem> {
  return runtime.commit((announce) => {
    const item = requireCard(runtime, id);
    // A claimed card is in_review, so a second claim is a conflict, even by the same person.
    if (item.state !== "pending") throw new TxnError("conflict", `状态 ${item.state} 不可认领`);
    if (!deciderIsLegitimate(item, by)) throw new TxnError("forbidden", "只有收件人能认领");
    announce("approval.claimed", { ...aboutCard(item), actor: personActor(by), payload: { by } });
    return updateCard(runtime, item, { state: "in_review", routing: { ...item.routing, assignee: by } });
  });
}

export async function release(runtime: TxnRuntime, id: string, by: string): Promise<ApprovalItem> {
  return runtime.tx(() => {
    const item = requireCard(runtime, id);
    if (item.routing.assignee !== by) throw new TxnError("forbidden", "不是认领人");
    if (item.state !== "in_review") throw new TxnError("conflict", `状态 ${item.state} 不可放回`);
    return updateCard(runtime, item, { state: "pending", routing: { ...item.routing, assignee: undefined } });
  });
}
