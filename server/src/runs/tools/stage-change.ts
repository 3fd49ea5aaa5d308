/*
 * Turns a run's proposed change into a card that waits for approval. The steps go from refusal to
 * creation: the position needs an action for the kind, the brand's guard may hold the change, an
 * open card with the same content is reused, and only then is a new one staged. Each outcome comes
 * back as a ToolResult, with the ids and state of the card when there is one.
 */
import { canonicalJson, isOpenApproval, type RecordRef } from "@plenvaro/contracts";
import type { StageIntent, ToolResult } from "@plenvaro/contracts/runs";
import type { Brand } from "../../assembly/brand.ts";
import { runPort } from "../run-parts.ts";
import { actionOf, recipientsFor } from "./card-routing.ts";

/** Stages a change for a run, under its position's action for that kind. A feature's tool may call it too. */
export async function stageChange(
  brand: Brand,
  intent: StageIntent,
  seen: RecordRef[] = [],
  signal?: AbortSignal,
): Promise<ToolResult> {
  const { request, ...change } = intent;
  const { id: run_id, matter_id, actor } = request;
  const { kind, target, money, notes } = change;
  // A function, because the role's action is looked up twice: now, and again whenever termsNow is
  // called after the card exists.
  const actionNow = () => actionOf(brand, actor, ({ change_kind }) => change_kind === kind);
  const action = actionNow();
  if (!action) {
    const next = "告诉用户这件事不归这个岗位，要交给有这项权限的岗位。";
    return { status: "blocked", reason: `not_permitted：这个岗位不能提「${kind}」这类改动，没有出卡。`, next };
  }
  // The guard goes before the search for a twin, so its answer stands even if the same change
  // already has an open card. Without a guard this is undefined and the change goes on.
  const held = await runPort(brand, "changeGuard")?.(intent);
  if (held) return held;
  const waiting = waitingTwin(brand, intent);
  if (waiting) return { status: "ok", data: waiting };
  // With description "Refund", target "o_1" and money of 50 CNY the title is "Refund：o_1（50 CNY）".
  // It also serves as the summary when there are no notes.
  const title = `${action.description ?? kind}：${target.id}${money ? `（${money.amount} ${money.currency}）` : ""}`;
  // The level is stored as it is now, while termsNow reads the current one and falls back to L1
  // once the position has lost the action.
  const staged = await brand.cards.stage({
    ...change,
    run_id,
    role_id: actor.role_id,
    assignment_id: actor.assignment_id,
    created_by: { kind: "agent", id: actor.assignment_id },
    risk_class: action.risk_class,
    mandate: action.mandate,
    level: action.level,
    live: { signal, termsNow: () => ({ level: actionNow()?.level ?? "L1" }) },
    provenance: { seen },
    approval: {
      title,
      summary: notes.join("；") || title,
      matter_id,
      proposer: { kind: "agent", id: actor.assignment_id, assignment_id: actor.assignment_id },
      rule: action.route_to,
      recipients: recipientsFor(action.route_to, actor),
      separation_of_duties: action.separation_of_duties,
    },
  });
  if (!staged.ok) return { status: "error", reason: `not_approved：${staged.message}` };
  const { change: record, approval } = staged;
  return { status: "ok", data: { change_id: record.id, approval_item_id: approval.id, state: approval.state } };
}

/** The same change, as long as its card is open. A new one in its place would fail the approved reply that waits for it. */
function waitingTwin({ cards }: Brand, { request, kind, target, ...proposed }: StageIntent) {
  const { assignment_id } = request.actor;
  // Only these four fields decide whether two changes are the same. A proposal that differs just
  // in its notes gets the waiting card, and its new notes are not added to it.
  const contentOf = ({ field, before, after, money }: Pick<StageIntent, "field" | "before" | "after" | "money">) =>
    canonicalJson({ field, before, after, money: money && { ...money } });
  for (const change of cards.listChanges({ kind, target, assignment_id, status: ["staged"] })) {
    // A staged change can lack a card, or its card may be closed; neither counts as a twin.
    const card = change.approval_item_id === undefined ? undefined : cards.get(change.approval_item_id);
    if (card && isOpenApproval(card) && contentOf(change) === contentOf(proposed)) {
      return { change_id: change.id, approval_item_id: card.id, state: card.state };
    }
  }
  return undefined;
}
