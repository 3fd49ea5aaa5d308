/*
 * Grades, sorts, counts and filters an inbox in which cards and mail threads stand together. The
 * two urgency functions grade a card or a mail against `now`. sortInbox, inboxCounts and
 * filterInbox work on entries that already carry their urgency, and they leave the list they are
 * given unchanged.
 */
import { DAY_MS } from "@plenvaro/contracts/durations";
import { timeOf } from "@plenvaro/contracts/lenient";
import type { DeckCard } from "../deck-card.ts";

export type InboxUrgency = "urgent" | "today" | "later";
export type InboxSource = "chat" | "approve" | "mail" | "other";

/** A card or a mail thread in the one inbox that lists both. */
export interface InboxEntry {
  type: "card" | "mail";
  urgency: InboxUrgency;
  source: InboxSource;
  /** A person is waiting. */
  waiting?: { since: string };
  at: string;
  position?: string;
}

export interface InboxFilter {
  type?: InboxEntry["type"];
  source?: InboxSource;
  /** A position's id, or `UNASSIGNED_POSITION`. */
  position?: string;
}

export interface InboxCounts extends Record<"all" | "cards" | "mail" | InboxUrgency, number> {
  sources: Record<InboxSource, number>;
  waiting: Record<"chat" | "approve", number>;
}

/** Filters for the entries that belong to no position. */
export const UNASSIGNED_POSITION = "unassigned";

const MINUTE_MS = 60_000;
const URGENT_MS = 6 * 60 * MINUTE_MS;
const URGENCY_RANK: Record<InboxUrgency, number> = { urgent: 0, today: 1, later: 2 };

/** The offset is in minutes east of UTC. */
export function inboxUrgencyOfCard(card: DeckCard, now: string, offsetMinutes = 0): InboxUrgency {
  // With 5 hours left a card is urgent, with 20 it is for today, and past its expiry the
  // difference is negative and so urgent. Without a readable expiry this is NaN, which meets
  // neither limit, and the band or the day of creation decides.
  const left = timeOf(card.expires_at) - timeOf(now);
  if (card.priority_band === "P0" || left <= URGENT_MS) return "urgent";
  if (card.priority_band === "P1" || left <= DAY_MS) return "today";
  return isSameDay(card.detail.created_at, now, offsetMinutes) ? "today" : "later";
}

export function inboxUrgencyOfMail(
  mail: { priority?: string; last_at: string },
  now: string,
  offsetMinutes = 0,
): InboxUrgency {
  if (mail.priority === "high") return "urgent";
  if (mail.priority === "low") return "later";
  // An unreadable time has to be caught here: isSameDay would say no and put the mail under
  // "later".
  return Number.isNaN(timeOf(mail.last_at)) || isSameDay(mail.last_at, now, offsetMinutes) ? "today" : "later";
}

function isSameDay(a: string, b: string, offsetMinutes: number): boolean {
  // The time is shifted before it is cut into days: with an offset of 480, 15:00 UTC is 23:00 of
  // the same day, but 17:00 UTC is 01:00 of the next. An unreadable time gives NaN, which doesn't
  // even equal itself.
  const dayOf = (time: string): number => Math.floor((timeOf(time) + offsetMinutes * MINUTE_MS) / DAY_MS);
  return dayOf(a) === dayOf(b);
}

/** Who has waited longest comes first, then the oldest of the urgent, then the newest of the rest. */
export function sortInbox<Entry extends InboxEntry>(entries: readonly Entry[]): Entry[] {
  // Each entry is ranked once, before the sort. Where a time can't be read the difference is NaN,
  // and `|| 0` makes that a tie, so the two keep their order.
  return entries
    .map((entry) => ({ entry, ...rankOf(entry) }))
    .sort((a, b) => a.group - b.group || a.time - b.time || 0)
    .map(({ entry }) => entry);
}

function rankOf({ waiting, urgency, at }: InboxEntry): { group: number; time: number } {
  // -1 lies before the 0 of "urgent", so a waiting person comes first even in an entry graded
  // "later".
  if (waiting) return { group: -1, time: timeOf(waiting.since) };
  // Times sort upwards, so the minus sign is what puts the newest first outside "urgent".
  return { group: URGENCY_RANK[urgency], time: urgency === "urgent" ? timeOf(at) : -timeOf(at) };
}

export function inboxCounts(entries: readonly InboxEntry[]): InboxCounts {
  const counts: InboxCounts = {
    all: entries.length,
    cards: 0,
    mail: 0,
    urgent: 0,
    today: 0,
    later: 0,
    sources: { chat: 0, approve: 0, mail: 0, other: 0 },
    waiting: { chat: 0, approve: 0 },
  };
  for (const { type, urgency, source, waiting } of entries) {
    counts[type === "card" ? "cards" : "mail"]++;
    counts[urgency]++;
    counts.sources[source]++;
    // Entries from mail or other sources aren't counted as waiting, as `counts.waiting` has no key
    // for them.
    if (waiting && (source === "chat" || source === "approve")) counts.waiting[source]++;
  }
  return counts;
}

export function filterInbox<Entry extends InboxEntry>(
  entries: readonly Entry[],
  { type, source, position }: InboxFilter = {},
): Entry[] {
  return entries.filter(
    (entry) =>
      (type === undefined || type === entry.type) &&
      (source === undefined || source === entry.source) &&
      (position === undefined || position === (entry.position ?? UNASSIGNED_POSITION)),
  );
}
