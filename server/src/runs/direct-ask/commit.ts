import { isApprovedApproval, type ApprovalItem } from "@plenvaro/contracts";
import { holdUntilMs } from "@plenvaro/txn";
import { messageOf } from "@quorvane-ai/kiv-error";
import { settleOwnCard } from "../../cards/index.ts";
import type { DirectAskDeps } from "./ports.ts";

export type Outcome =
  | { kind: "done" }
  | { kind: "scheduled"; until: string }
  /** Approved and not carried out yet: in its undo window, under the halt, or on its way. */
  | { kind: "held" }
  /** The attempt was made. With `unknown`, it may have gone through. */
  | { kind: "apply_failed"; error: string; unknown: boolean }
  | { kind: "error"; error: string };

export interface Approval {
  person_id: string;
  reason: string;
  /** Leaves the card to the bus's undo window, as for all that moves money. */
  waitsOutWindow: boolean;
  /** The person saw what the outward check found, and agreed. */
  confirmOutward?: boolean;
}

const NOT_A_RECIPIENT = "这张卡替你点不掉（收件人里没有你）";

/** Approves the card with the person's own token, which is good only for the version that was read, and applies it. */
export async function commit(deps: DirectAskDeps, card: ApprovalItem, approval: Approval): Promise<Outcome> {
  const { person_id, reason, waitsOutWindow, confirmOutward } = approval;
  try {
    const { state } = await settleOwnCard(deps.approvals, card, person_id, reason, { confirm_outward: confirmOutward });
    if (state !== "approved" && state !== "approved_edited") return { kind: "error", error: NOT_A_RECIPIENT };
  } catch (error) {
    return { kind: "error", error: messageOf(error) };
  }
  const approved = outcomeOf(deps, readCard(deps, card.id));
  if (waitsOutWindow || approved.kind !== "held") return approved;
  try {
    await deps.applyNow(card.id);
  } catch (error) {
    // Unless somebody else has applied it meanwhile.
    const current = readCard(deps, card.id);
    if (!current || isApprovedApproval(current)) {
      return { kind: "error", error: `批了，但当场施行没成：${messageOf(error)}` };
    }
  }
  return outcomeOf(deps, readCard(deps, card.id));
}

/** Where a card stands that has been decided. Only an applied one is done. */
export function outcomeOf(deps: Pick<DirectAskDeps, "now">, card: ApprovalItem | undefined): Outcome {
  if (!card || card.state === "applying") return { kind: "held" };
  if (card.state === "applied") return { kind: "done" };
  if (card.state === "apply_failed") {
    const attempt = card.apply?.attempts.at(-1);
    return { kind: "apply_failed", error: attempt?.error ?? "发送失败", unknown: attempt?.result === "unknown" };
  }
  if (!isApprovedApproval(card)) return { kind: "error", error: `这张卡已经另有处理（${card.state}）` };
  const until = scheduledAtOf(deps, card);
  return until === undefined ? { kind: "held" } : { kind: "scheduled", until };
}

/** The time to come before which the card is not applied. */
export function scheduledAtOf({ now }: Pick<DirectAskDeps, "now">, card: ApprovalItem): string | undefined {
  const at = holdUntilMs(card);
  return at !== undefined && at > Date.parse(now()) ? new Date(at).toISOString() : undefined;
}

export function readCard({ approvals }: Pick<DirectAskDeps, "approvals">, id: string): ApprovalItem | undefined {
  try {
    return approvals.get(id);
  } catch {
    // A card that can't be read is neither approved nor reported as done.
    return undefined;
  }
}
