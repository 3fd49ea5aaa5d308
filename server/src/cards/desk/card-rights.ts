/*
 * Decides what a caller may do with a card by their tie to it: it reached them, they proposed it,
 * they may decide it, or they approved its change. The `assert` checks all run through `demand`,
 * which wants a person first and then either the tie or the owner role. Seeing a card runs through
 * `maySee`, which an agent's run may pass too.
 */
import { ApiError, holdsOwnerRole, type CardCaller } from "@plenvaro/api";
import { MANDATE_DECIDER, type ApprovalItem, type ChangeRecord } from "@plenvaro/contracts";
import { deciderIsLegitimate } from "@plenvaro/txn";
import type { Brand } from "../../assembly/brand.ts";
import type { Cards } from "../start-cards.ts";

export type CardRights = ReturnType<typeof createCardRights>;

/** Who may do what with a brand's cards, where the bus itself asks for no right. The brand's owners may do all of it. */
export function createCardRights(brand: Brand, { hasReached }: Pick<Cards, "hasReached">) {
  const { assignments } = brand.server.roles;

  const isOwner = ({ person_id }: CardCaller): boolean =>
    holdsOwnerRole(brand.server, { person_id, workspace_id: brand.id });

  const hasProposed = ({ person_id }: CardCaller, { proposer }: ApprovalItem): boolean => {
    if (proposer.kind === "person" && proposer.id === person_id) return true;
    // A card proposed under an assignment also belongs to the person who holds it, until the
    // assignment is revoked.
    const assignment = proposer.assignment_id === undefined ? undefined : assignments.get(proposer.assignment_id);
    return assignment?.person_id === person_id && !assignment.revoked_at;
  };

  // An approval by `MANDATE_DECIDER` names no person, so each recipient of the card counts as
  // having approved. If the card is gone, that leaves the owners.
  const hasApproved = ({ person_id }: CardCaller, change: ChangeRecord, card: ApprovalItem | undefined): boolean =>
    change.approval?.by === MANDATE_DECIDER
      ? card?.routing.recipients.some(({ person }) => person === person_id) === true
      : change.approval?.by === person_id;

  const demand = (caller: CardCaller, hasRight: boolean, refusal: string): void => {
    // Comes before the owner check, so that a run under an owner's name is refused too.
    assertPerson(caller);
    if (!hasRight && !isOwner(caller)) throw new ApiError("forbidden", refusal);
  };

  // Without a card only the owner role counts, so passing undefined asks whether the caller sees
  // everything.
  const maySee = (caller: CardCaller, card: ApprovalItem | undefined): boolean =>
    (card !== undefined && (hasReached(card.id, caller.person_id) || hasProposed(caller, card))) || isOwner(caller);

  return {
    maySee,
    requireVisible(caller: CardCaller, id: string): ApprovalItem {
      const card = brand.cards.require(id);
      if (!maySee(caller, card)) throw new ApiError("forbidden", "这张卡不是发给你的");
      return card;
    },
    assertMayWithdraw: (caller: CardCaller, card: ApprovalItem): void =>
      demand(caller, hasProposed(caller, card), "只有提这张卡的人或者品牌负责人能撤回它"),
    /** To rewrite, retry, abandon or reconcile. */
    assertMaySettle: (caller: CardCaller, card: ApprovalItem | undefined): void =>
      demand(
        caller,
        card !== undefined && deciderIsLegitimate(card, caller.person_id),
        "只有能决定这张卡的人或者品牌负责人能处理它",
      ),
    assertMayCancel: (caller: CardCaller, change: ChangeRecord, card: ApprovalItem | undefined): void =>
      demand(caller, hasApproved(caller, change, card), "只有批准这项改动的人或者品牌负责人能取消它"),
    // No tie to a card gives this right, hence the fixed false.
    assertMaySetExpiry: (caller: CardCaller): void => demand(caller, false, "只有品牌负责人能改卡片的有效期"),
  };
}

/** An agent's run acts under a person's name, and must never stand in for that person's decision. */
export function assertPerson({ is_runtime }: CardCaller): void {
  if (is_runtime) throw new ApiError("forbidden", "这件事要人来做，AI 运行的凭据不行");
}
