import { isOpenApproval, type ApprovalItem } from "@plenvaro/contracts";
import {
  changeReferenceOf,
  customCardExpiryDays,
  membersOf,
  textOf,
  type CardExpirySettings,
  type CardLifetime,
} from "@plenvaro/contracts/cards";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { DEFAULT_POLICY, expiryFor, type ExpiryTarget } from "@plenvaro/txn";

const SHORTEST_DAYS = 1 / 24;
const LONGEST_DAYS = 365;
/** A card whose expiry lies further than this from what its setting gives was timed by somebody. */
const SAME_INSTANT_MS = 2_000;

/** Addresses the entry of the position, else that of the kind or subclass, else the default. */
export interface CardExpiryPatch {
  days?: CardLifetime;
  clear?: boolean;
  position_id?: string;
  kind?: string;
}

export interface RetimeEntry {
  id: string;
  expires_at: string | null;
}

/** Drops every entry that is no lifetime. */
export function normalizeCardExpiry(raw: unknown): CardExpirySettings {
  const { by_kind, by_position } = membersOf(raw);
  return { by_kind: lifetimesOf(by_kind), by_position: lifetimesOf(by_position) };
}

export function applyCardExpiryPatch(
  current: CardExpirySettings,
  { days, clear, position_id, kind = "default" }: CardExpiryPatch,
): { ok: true; next: CardExpirySettings } | { ok: false; message: string } {
  if (!clear && !isLifetime(days)) return { ok: false, message: "时长要在 1 小时到 365 天之间（或者不过期）。" };
  const [map, key] = position_id === undefined ? (["by_kind", kind] as const) : (["by_position", position_id] as const);
  const patched = { ...current, [map]: { ...current[map], [key]: clear ? undefined : days } };
  return { ok: true, next: normalizeCardExpiry(patched) };
}

/** When a card expires under these settings. Null for never. */
export function expiryUnder(settings: CardExpirySettings, card: ExpiryTarget): string | null {
  const { kind, payload, proposer, created_at } = card;
  const facts = { kind, payload, position_id: proposer.assignment_id, subclass: subclassOf(card) };
  const days = customCardExpiryDays(settings, facts);
  if (days === undefined) return expiryFor(DEFAULT_POLICY, kind, created_at);
  return days === null ? null : new Date(Date.parse(created_at) + Math.round(days * DAY_MS)).toISOString();
}

/** The open cards that follow a change of the settings: those that still expire when the old ones said. */
export function retimePlan(
  cards: readonly ApprovalItem[],
  before: CardExpirySettings,
  after: CardExpirySettings,
): RetimeEntry[] {
  return cards.filter(isOpenApproval).flatMap((card) => {
    const [old, expires_at] = [expiryUnder(before, card), expiryUnder(after, card)];
    return old !== expires_at && isSameInstant(card.expires_at ?? null, old) ? [{ id: card.id, expires_at }] : [];
  });
}

/** The kind of a change, or the form of a draft. */
function subclassOf(card: ExpiryTarget): string | undefined {
  return card.kind === "outbound_draft" ? textOf(membersOf(card.payload).form) : changeReferenceOf(card)?.kind;
}

function isSameInstant(a: string | null, b: string | null): boolean {
  return a === null || b === null ? a === b : Math.abs(Date.parse(a) - Date.parse(b)) <= SAME_INSTANT_MS;
}

function lifetimesOf(raw: unknown): Record<string, CardLifetime> {
  return Object.fromEntries(
    Object.entries(membersOf(raw)).filter((entry): entry is [string, CardLifetime] => isLifetime(entry[1])),
  );
}

function isLifetime(days: unknown): days is CardLifetime {
  return days === null || (typeof days === "number" && days >= SHORTEST_DAYS && days <= LONGEST_DAYS);
}
