import type { ApprovalItem } from "../approval.ts";

/** Days, fractions too. Null for a card that never expires. */
export type CardLifetime = number | null;

export interface CardExpirySettings {
  /** By card kind, by subclass, or under "default". */
  by_kind: Record<string, CardLifetime>;
  /** By the position that proposes the card. */
  by_position: Record<string, CardLifetime>;
}

export interface CardExpiryFacts {
  kind: string;
  payload: unknown;
  position_id?: string;
  /** A finer kind, which is looked up first. */
  subclass?: string;
}

/** Cards that people glance at. They wait until somebody did. */
const RECORD_KINDS = ["daily_report", "system_alert", "seo_report", "weekly_review"];

/** Days after which a card of these kinds has no use any more, whatever is set for cards in general. */
export const CARD_EXPIRY_BUILTIN: Readonly<Record<string, number>> = { computer_use: 1, daily_plan: 1 };

/** Whether a card waits in a person's queue for a decision, rather than among the reports. */
export function isQueueCard(kind: string, changeKind?: unknown): boolean {
  return kind === "staged_change" ? changeKind !== "launch_check" : !RECORD_KINDS.includes(kind);
}

/** Whether a card can expire at all. */
export function hasRealDeadline(kind: string, payload: unknown): boolean {
  return isQueueCard(kind, (payload as { kind?: unknown } | null | undefined)?.kind);
}

/** Nothing for a card that waits for ever. */
export function effectiveExpiresAt(item: Pick<ApprovalItem, "kind" | "payload" | "expires_at">): string | undefined {
  return hasRealDeadline(item.kind, item.payload) ? item.expires_at : undefined;
}

/** How long a card lives under a brand's settings. Nothing where none applies and the built-in lifetime holds. */
export function customCardExpiryDays(
  settings: CardExpirySettings | undefined,
  { kind, payload, position_id, subclass }: CardExpiryFacts,
): CardLifetime | undefined {
  if (!hasRealDeadline(kind, payload)) return null;
  const { by_kind = {}, by_position = {} } = settings ?? {};
  const keepsBuiltIn = subclass === undefined && Object.hasOwn(CARD_EXPIRY_BUILTIN, kind);
  return [
    entryOf(by_position, position_id),
    entryOf(by_kind, subclass),
    entryOf(by_kind, kind),
    keepsBuiltIn ? undefined : entryOf(by_kind, "default"),
  ].find((days) => days !== undefined);
}

export function cardExpiryText(days: CardLifetime, lang = "zh"): string {
  const isChinese = lang === "zh";
  if (days === null) return isChinese ? "不过期" : "never";
  if (days < 1) {
    const hours = Math.max(1, Math.round(days * 24));
    return isChinese ? `${hours} 小时` : `${hours}h`;
  }
  const count = Number.isInteger(days) ? String(days) : days.toFixed(1);
  if (isChinese) return `${count} 天`;
  return days === 1 ? "1 day" : `${count} days`;
}

function entryOf(lifetimes: Record<string, CardLifetime>, key: string | undefined): CardLifetime | undefined {
  return key !== undefined && Object.hasOwn(lifetimes, key) ? lifetimes[key] : undefined;
}
