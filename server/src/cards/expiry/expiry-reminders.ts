import { isOpenApproval, type ApprovalItem } from "@plenvaro/contracts";
import { effectiveExpiresAt } from "@plenvaro/contracts/cards";
import { DAY_MS } from "@plenvaro/contracts/durations";

export const EXPIRY_REMIND_LEAD_MS = DAY_MS;

/** The cards of one person in one brand that are about to expire. */
export interface ExpiringGroup {
  workspace_id: string;
  person_id: string;
  /** Those of which nobody was reminded yet. */
  fresh: string[];
  cards: string[];
  /** Those that are worked on in the browser plugin. */
  plugin: string[];
  /** The one of `cards` that expires first. */
  first?: string;
  /** A fresh card has less than the usual lead. */
  short: boolean;
}

/** The groups with a fresh card. Each lists the others too, so that its count is the whole truth. */
export function expiringGroups(
  cards: readonly ApprovalItem[],
  now: string,
  reminded: (id: string) => boolean,
  isPluginDeskCard: (card: ApprovalItem) => boolean,
): ExpiringGroup[] {
  const groups = new Map<string, ExpiringGroup>();
  for (const { card, leadMs } of expiringSoon(cards, Date.parse(now))) {
    const { id, workspace_id } = card;
    const isFresh = !reminded(id);
    for (const person_id of peopleOf(card)) {
      const key = JSON.stringify([workspace_id, person_id]);
      const group = groups.get(key) ?? { workspace_id, person_id, fresh: [], cards: [], plugin: [], short: false };
      groups.set(key, group);
      if (isPluginDeskCard(card)) group.plugin.push(id);
      else {
        group.cards.push(id);
        group.first ??= id;
      }
      if (isFresh) group.fresh.push(id);
      group.short ||= isFresh && leadMs < EXPIRY_REMIND_LEAD_MS;
    }
  }
  return [...groups.values()].filter(({ fresh }) => fresh.length > 0);
}

export function expiringText({ cards, plugin, short }: Pick<ExpiringGroup, "cards" | "plugin" | "short">): string {
  const tail = short ? "快过期了" : "明天过期";
  if (cards.length === 0) return `插件里 ${plugin.length} 条${tail}`;
  return `${cards.length} 张卡${tail}${plugin.length > 0 ? `，插件里还有 ${plugin.length} 条` : ""}`;
}

/** The earliest first. Only queue cards have an effective expiry. */
function expiringSoon(cards: readonly ApprovalItem[], nowMs: number): { card: ApprovalItem; leadMs: number }[] {
  return cards
    .filter(isOpenApproval)
    .map((card) => {
      const expiresMs = Date.parse(effectiveExpiresAt(card) ?? "");
      return { card, expiresMs, leadMs: remindLeadMs(expiresMs - Date.parse(card.created_at)) };
    })
    .filter(({ expiresMs, leadMs }) => expiresMs > nowMs && expiresMs - leadMs <= nowMs)
    .sort((a, b) => a.expiresMs - b.expiresMs);
}

/** Never more than half a card's life, or a short-lived one would be announced as expiring when it arrives. */
function remindLeadMs(lifetimeMs: number): number {
  return Math.min(EXPIRY_REMIND_LEAD_MS, lifetimeMs / 2);
}

/** Whoever claimed the card, else all who can decide it. */
function peopleOf({ routing: { assignee, recipients } }: ApprovalItem): Set<string> {
  return new Set(assignee === undefined ? recipients.map(({ person }) => person) : [assignee]);
}
