import type { Organization } from "@plenvaro/api";
import { isOpenApproval, type ApprovalDecision, type ApprovalInput, type ApprovalItem } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { ApprovalBusImpl } from "@plenvaro/txn";
import type { Leaving } from "../company-members.ts";
import { personalCard } from "../../org-cards.ts";

export const COMPANY_NOTICE_CARD = "company_mode_notice";
export const COMPANY_NOTICE_LEAVE = "leave";

const OPTIONS = [
  { id: "stay", label: "知道了，我留下" },
  { id: COMPANY_NOTICE_LEAVE, label: "我退出这家公司" },
];

/** Colleagues joined as peers, so each may still leave alone when the owner makes a company of it. */
export function companyNotice(
  { id, legal_name, owner_id }: Organization,
  { to, owner_name }: { to: string; owner_name: string },
): Omit<ApprovalInput, "workspace_id"> {
  return {
    ...personalCard(owner_id, to),
    kind: COMPANY_NOTICE_CARD,
    dedupe_key: `${COMPANY_NOTICE_CARD}:${id}:${to}`,
    title: `${owner_name}把「${legal_name}」改成了公司模式`,
    summary:
      "以后有些卡要上级或老板来批，离开要找管理员办离职。不想这样一起用，现在可以退出：你的岗位会撤掉，个人连接会断开。",
    subject: { object: { type: "organization", id } },
    payload: { organization_id: id },
    options: OPTIONS,
  };
}

/** The company that a notice is about. Nothing for any other card. */
export function noticedCompanyOf({ kind, payload }: ApprovalItem): string | undefined {
  return kind === COMPANY_NOTICE_CARD ? textOf(membersOf(payload).organization_id) : undefined;
}

export function picksLeave(decision: Pick<ApprovalDecision, "selected_option_id" | "edited_payload">): boolean {
  const picked = decision.selected_option_id ?? membersOf(decision.edited_payload).selected_option_id;
  return picked === COMPANY_NOTICE_LEAVE;
}

/**
 * A decision takes effect after it is stored, when nobody is left to hear a refusal. So somebody who can't leave, such
 * as a brand's last owner, is told while deciding, and keeps the card.
 */
export function refusingBlockedLeave(
  bus: ApprovalBusImpl,
  assertMayGo: (card: ApprovalItem, leaving: Leaving) => Promise<void>,
): ApprovalBusImpl {
  return {
    ...bus,
    async decide(id, person_id, input) {
      const card = picksLeave(input) ? bus.get(id) : undefined;
      const org_id = card && isOpenApproval(card) ? noticedCompanyOf(card) : undefined;
      if (card && org_id !== undefined) await assertMayGo(card, { org_id, person_id });
      return bus.decide(id, person_id, input);
    },
  };
}
