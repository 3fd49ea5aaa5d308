/*
 * Finds out whether a Gmail account may send from an address, and words the refusal when it may
 * not. A failed check becomes the state "unknown" instead of an exception, so callers must look at
 * the state.
 */
import { recordOf } from "@plenvaro/contracts/lenient";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import { failureText } from "../email/failure-text.ts";
import { GMAIL_ACTIONS, type GmailRun, recordsIn } from "./actions.ts";

export const SEND_AS_HOWTO = "Gmail「设置 → 账号和导入 → 用这个地址发送邮件」";

export interface SendAsStatus {
  address: string;
  /** "unknown": the check didn't complete. */
  state: "ok" | "not_authorized" | "unknown";
  detail?: string;
  checked_at: string;
}

/** Reads the account's settings, and sends nothing. */
export async function checkSendAs(run: GmailRun, address: string, checked_at: string): Promise<SendAsStatus> {
  try {
    const { sendAs } = recordOf(await run(GMAIL_ACTIONS.listSendAs, {}));
    // An answer without a list proves nothing about the address, so it isn't taken as a refusal.
    if (!Array.isArray(sendAs)) return { address, state: "unknown", checked_at };
    // `address` must already be normalized by the caller, since only the listed side is normalized
    // here.
    const entry = recordsIn(sendAs).find(({ sendAsEmail }) => normalizeMailAddress(sendAsEmail) === address);
    // Only an address outside the account's own domain has a verification status.
    const isUsable = entry !== undefined && (entry.verificationStatus ?? "accepted") === "accepted";
    return { address, state: isUsable ? "ok" : "not_authorized", checked_at };
  } catch (error) {
    return { address, state: "unknown", detail: failureText(error), checked_at };
  }
}

export function sendAsRefusal({ address, state, detail }: SendAsStatus): string {
  return state === "not_authorized"
    ? `发件地址 ${address} 在这个 Gmail 里没添加成「可用的发件地址」，已拒发（Gmail 会悄悄改成主地址发出去）。请到 ${SEND_AS_HOWTO} 加上它，或在岗位设置里清掉发件地址。`
    : `发件地址 ${address} 没能核验（${detail || "连接器没答上来"}），已拒发、没有退回主地址。稍后再试，或到 ${SEND_AS_HOWTO} 确认已添加。`;
}
