/*
 * Turns saved inbox and notification choices into complete settings, using a default wherever a
 * switch holds no boolean. A change to the inbox settings completes the previous ones, lays the
 * patch over them and completes the result again, so reading and changing keep the same rules.
 * Nothing is stored here: the caller gets new objects, and the shared defaults stay unchanged.
 */
import { recordOf, textsOf } from "../text/lenient.ts";

// A stored record may be partial, or older than these lists: it is completed each time it is read.

export const INBOX_SHOW_SOURCES = ["mail", "chat", "im", "social", "notifications"] as const;
export type InboxShowSource = (typeof INBOX_SHOW_SOURCES)[number];

export const INBOX_SHOW_MAX_POSITIONS = 200;

/** What one person's inbox shows. */
export interface InboxShowPrefs {
  sources: Record<InboxShowSource, boolean>;
  hidden_positions: string[];
  chat_sound: boolean;
}

export interface InboxShowPatch {
  sources?: Partial<InboxShowPrefs["sources"]>;
  /** By position id: true shows the position, false hides it. */
  positions?: Record<string, boolean>;
  chat_sound?: boolean;
}

export const DEFAULT_INBOX_SHOW_PREFS: Readonly<InboxShowPrefs> = {
  sources: { mail: true, chat: true, im: true, social: true, notifications: true },
  hidden_positions: [],
  chat_sound: false,
};

export function resolveInboxShowPrefs(saved?: unknown): InboxShowPrefs {
  const { sources, hidden_positions, chat_sound } = recordOf(saved);
  // Empty ids and duplicates go before the cut to the maximum, so they use up none of its places.
  const hidden = new Set(textsOf(hidden_positions).filter((id) => id !== ""));
  return {
    sources: withSources(DEFAULT_INBOX_SHOW_PREFS.sources, sources),
    hidden_positions: [...hidden].slice(0, INBOX_SHOW_MAX_POSITIONS),
    chat_sound: booleanOr(chat_sound, DEFAULT_INBOX_SHOW_PREFS.chat_sound),
  };
}

export function applyInboxShowPatch(prev: InboxShowPrefs, patch: InboxShowPatch): InboxShowPrefs {
  const before = resolveInboxShowPrefs(prev);
  const { sources, positions, chat_sound } = recordOf(patch);
  // A newly hidden id joins at the end and the cut keeps the first ones. With 200 hidden, a patch
  // that hides one more changes nothing unless it also shows one of them.
  const hidden = new Set(before.hidden_positions);
  for (const [id, shown] of Object.entries(recordOf(positions))) {
    // Any value but true or false leaves the position as it was.
    if (shown === true) hidden.delete(id);
    if (shown === false) hidden.add(id);
  }
  return resolveInboxShowPrefs({
    sources: withSources(before.sources, sources),
    hidden_positions: [...hidden],
    chat_sound: booleanOr(chat_sound, before.chat_sound),
  });
}

function withSources(base: InboxShowPrefs["sources"], given: unknown): InboxShowPrefs["sources"] {
  // The base may be the shared defaults, so the switches are set on a copy.
  const sources = { ...base };
  for (const name of INBOX_SHOW_SOURCES) sources[name] = booleanOr(recordOf(given)[name], base[name]);
  return sources;
}

export const NOTIFICATION_CATEGORIES = ["approval", "handoff", "reminder", "alert", "result", "report"] as const;
export type NotificationCategory = (typeof NOTIFICATION_CATEGORIES)[number];

/** `inbox`: the notification is listed in the inbox. `system`: it also raises one on the desktop. */
export type NotificationPrefs = Record<NotificationCategory, { inbox: boolean; system: boolean }>;

/** The desktop interrupts a person only for what waits for them. */
export const DEFAULT_NOTIFICATION_PREFS: Readonly<NotificationPrefs> = {
  approval: { inbox: true, system: true },
  handoff: { inbox: true, system: true },
  reminder: { inbox: true, system: true },
  alert: { inbox: true, system: true },
  result: { inbox: true, system: false },
  report: { inbox: true, system: false },
};

export function resolveNotificationPrefs(saved?: unknown): NotificationPrefs {
  // A shallow copy is enough, since the loop replaces each category's entry and never writes into
  // one.
  const prefs = { ...DEFAULT_NOTIFICATION_PREFS };
  for (const category of NOTIFICATION_CATEGORIES) {
    const stored = recordOf(recordOf(saved)[category]);
    const inbox = booleanOr(stored.inbox, prefs[category].inbox);
    // No desktop notification without the inbox: a stored inbox false with system true gives false
    // for both.
    prefs[category] = { inbox, system: inbox && booleanOr(stored.system, prefs[category].system) };
  }
  return prefs;
}

function booleanOr(value: unknown, otherwise: boolean): boolean {
  return typeof value === "boolean" ? value : otherwise;
}
