/*
 * Decides whether a mail is chatter that needs no answer, and keeps a list of what was screened
 * out so that people can look through it and take a mail back. All state is in one JSON file: the
 * main switch, the rules that are off and the entries. A mail goes through screen, then note, and
 * perhaps markRehandled, whose mark makes screen let that mail pass from then on. The overview
 * joins the file's entries with message data from the store and with entries from an external
 * source.
 */
import {
  CHATTER_RULE_IDS,
  ruleMailOf,
  screenChatter,
  type MessageRecord,
  type MessageStore,
  type Screened,
  type ScreenRule,
} from "@plenvaro/channels/messages";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { singleSpaced, timeOf } from "@plenvaro/contracts/lenient";
import { cutCharacters } from "@plenvaro/contracts/text";
import type { Clock, JsonFile, JsonFileForm } from "@plenvaro/core";
import { z } from "zod";

const KEPT_ENTRIES = 1000;
const LISTED_ENTRIES = 100;
const PREVIEW_CHARS = 60;

/** The file isn't sealed, so an entry only names its message. Sender and preview are read from the store. */
const StoredEntry = z.object({
  id: z.string(),
  at: z.string(),
  rule: z.enum(CHATTER_RULE_IDS),
  reason: z.string(),
  rehandled_at: z.string().optional(),
});
const ChatterFile = z.object({ enabled: z.boolean(), rules_off: z.array(z.string()), entries: z.array(StoredEntry) });
type ChatterFile = z.infer<typeof ChatterFile>;

export const CHATTER_FILE_FORM: JsonFileForm<ChatterFile> = {
  initial: { enabled: true, rules_off: [], entries: [] },
  parse: (json) => ChatterFile.parse(json),
};

export interface ChatterEntry extends z.infer<typeof StoredEntry> {
  channel: string;
  from: string;
  group_name?: string;
  preview: string;
  state: "screened" | "rehandled";
  can_rehandle: boolean;
}

/**
 * Here each rule id maps to true when it is on, whereas the file lists only those that are off. An
 * id that the file doesn't mention is therefore on.
 */
export interface ChatterSettings {
  enabled: boolean;
  rules: Record<string, boolean>;
}

export interface ChatterScreen {
  overview(): {
    settings: ChatterSettings;
    entries: ChatterEntry[];
    today: number;
    by_rule: Partial<Record<ScreenRule, number>>;
  };
  patch(change: Partial<ChatterSettings>): ChatterSettings;
  /** Why the mail needs no answer, unless that screen is off or a person has asked for this mail. */
  screen(record: MessageRecord): Screened | undefined;
  note(record: MessageRecord, screened: Screened): void;
  /** False when the list has no such entry that still waits. */
  markRehandled(id: string): boolean;
}

interface ChatterOptions {
  clock: Clock;
  file: JsonFile<ChatterFile>;
  store: Pick<MessageStore, "get">;
  dayOf(this: void, at: string): string;
  /** What the watch over IM groups has screened. */
  external?(this: void): ChatterEntry[];
}

export function createChatterScreen({ clock, file, store, dayOf, external }: ChatterOptions): ChatterScreen {
  // A shallow merge over what the file holds now: a list in the change replaces the stored list
  // whole, so callers pass the complete new one.
  const save = (change: Partial<ChatterFile>): void => file.write({ ...file.read(), ...change });
  const entryOf = (id: string) => file.read().entries.find((entry) => entry.id === id);

  function settings(): ChatterSettings {
    const { enabled, rules_off } = file.read();
    return { enabled, rules: Object.fromEntries(CHATTER_RULE_IDS.map((id) => [id, !rules_off.includes(id)])) };
  }

  function publicForm(entry: z.infer<typeof StoredEntry>): ChatterEntry {
    // The message may be gone from the store. The entry is still listed then, with empty sender
    // and preview, but can't be rehandled.
    const record = store.get(entry.id);
    return {
      ...entry,
      channel: record?.source ?? "email",
      from: record?.from.email ?? "",
      preview: cutCharacters(singleSpaced(record?.snippet ?? ""), PREVIEW_CHARS),
      state: entry.rehandled_at ? "rehandled" : "screened",
      can_rehandle: record !== undefined && !entry.rehandled_at,
    };
  }

  return {
    overview() {
      const now = clock.now();
      const { entries } = file.read();
      const others = external?.() ?? [];
      // The counts cover the last seven days of all entries, not just the listed ones. The list
      // itself has no age limit.
      const week = [...entries, ...others].filter(({ at }) => timeOf(at) >= timeOf(now) - 7 * DAY_MS);
      const byRule = [...Map.groupBy(week, ({ rule }) => rule)].map(([rule, { length }]) => [rule, length]);
      // Entries are appended in order of time, so the last LISTED_ENTRIES of the file are enough
      // to fill the list, even if none come from outside. The sort then mixes both sources before
      // the final cut.
      const listed = [...entries.slice(-LISTED_ENTRIES).reverse().map(publicForm), ...others];
      return {
        settings: settings(),
        entries: listed.sort((a, b) => timeOf(b.at) - timeOf(a.at)).slice(0, LISTED_ENTRIES),
        today: week.filter(({ at }) => dayOf(at) === dayOf(now)).length,
        by_rule: Object.fromEntries(byRule),
      };
    },

    patch({ enabled = file.read().enabled, rules }) {
      // A partial change keeps the other rules as they were. Ids outside CHATTER_RULE_IDS are
      // dropped, because the saved list is built from that constant.
      const wanted = { ...settings().rules, ...rules };
      save({ enabled, rules_off: CHATTER_RULE_IDS.filter((id) => !wanted[id]) });
      return settings();
    },

    screen(record) {
      const { enabled, rules_off } = file.read();
      if (!enabled || entryOf(record.id)?.rehandled_at) return undefined;
      const { source = "email", headers, references } = record;
      const message = { ...ruleMailOf(record), channel: source, headers, in_thread: references.length > 0 };
      return screenChatter(message, new Set(rules_off));
    },

    note({ id }, screened) {
      // The first note of a mail stands, so sorting it again neither doubles the entry nor wipes
      // its rehandled_at. Beyond KEPT_ENTRIES the oldest entries fall off, and their marks with
      // them.
      if (entryOf(id)) return;
      save({ entries: [...file.read().entries, { id, at: clock.now(), ...screened }].slice(-KEPT_ENTRIES) });
    },

    markRehandled(id) {
      const entry = entryOf(id);
      if (!entry || entry.rehandled_at) return false;
      save({
        entries: file.read().entries.map((one) => (one === entry ? { ...one, rehandled_at: clock.now() } : one)),
      });
      return true;
    },
  };
}
