import { cutCharacters } from "../text/cut-text.ts";
import { textsOf } from "../text/lenient.ts";
import { normalizeEmailAlias, normalizeMailAddress } from "./addresses.ts";

/** A person may remove an entry made by hand, so that one must never hide what the recipient or their server said. */
export const REASON_RANK = { complaint: 5, unsubscribe: 4, bounce_hard: 3, manual: 2, bounce_soft: 1 } as const;

export type SuppressionReason = keyof typeof REASON_RANK;

export interface SuppressionEvent {
  key: string;
  hint: string;
  reason: SuppressionReason;
  at: string;
  source: string;
  note?: string;
}

/** One mailbox on the stop list. `reason`, `source` and `note` are the strongest event's, `at` is the latest's. */
export interface SuppressionRecord extends SuppressionEvent {
  soft_count: number;
  first_at: string;
}

/** The key of a mailbox on the stop list. Aliases share it: who opted out under one has opted out under all. */
export function suppressionKey(address: unknown): string {
  return normalizeEmailAlias(normalizeMailAddress(address));
}

/** Enough of an address to recognise it in a list, and too little to write to it: "a***@example.com". */
export function suppressionHint(address: unknown): string {
  const text = normalizeMailAddress(address);
  const at = text.lastIndexOf("@");
  return at < 1 ? "***" : `${cutCharacters(text, 1)}***${text.slice(at)}`;
}

export function recordSuppression(previous: SuppressionRecord | undefined, event: SuppressionEvent): SuppressionRecord {
  const { reason, source, note } =
    !previous || REASON_RANK[event.reason] > REASON_RANK[previous.reason] ? event : previous;
  return {
    key: event.key,
    hint: previous?.hint || event.hint,
    reason,
    soft_count: (previous?.soft_count ?? 0) + (event.reason === "bounce_soft" ? 1 : 0),
    first_at: previous?.first_at ?? event.at,
    at: event.at,
    source,
    ...(note !== undefined && { note }),
  };
}

/** The recipients that are on the list, in their order, each mailbox once. The list holds addresses or keys. */
export function suppressedRecipients(recipients: readonly string[], suppressed: readonly string[]): string[] {
  const unreported = new Set(textsOf(suppressed).map(suppressionKey));
  return textsOf(recipients).filter((recipient) => unreported.delete(suppressionKey(recipient)));
}

export function suppressionReasonText(record: Pick<SuppressionRecord, "reason" | "soft_count">): string {
  const texts: Record<SuppressionReason, string> = {
    bounce_hard: "这个邮箱退信了（地址不存在 / 被拒收）",
    bounce_soft: `这个邮箱连续 ${record.soft_count} 次没送达（邮箱满 / 暂时不通）`,
    complaint: "他把你的信标成了垃圾邮件（投诉）",
    unsubscribe: "他退订了 / 明说别再发",
    manual: "你自己加进了停发名单",
  };
  return texts[record.reason];
}
