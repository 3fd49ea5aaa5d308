/*
 * Keeps work hours, inbox display choices and general work settings in JSON files opened through
 * `FileOwner`. The first two share `byPerson`, which holds one entry per person and runs it
 * through a resolver, while the settings are a single object laid over defaults.
 */
import type { WorkPreferencesPort, WorkSettings } from "@plenvaro/api";
import { WorkSettingsPatch } from "@plenvaro/api/routes/work/preferences";
import { applyInboxShowPatch, resolveInboxShowPrefs } from "@plenvaro/contracts/team";
import { DEFAULT_HANDOFF_DAYS, normalizeWorkHours, type WorkHours } from "@plenvaro/work";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { FileOwner } from "../assembly/server.ts";
import { INBOX_SHOW_FILE, WORK_HOURS_FILE, WORK_SETTINGS_FILE } from "./files.ts";

const DEFAULT_SETTINGS: WorkSettings = { handoff_days: DEFAULT_HANDOFF_DAYS, archive_idle_days: 30 };

export interface WorkHoursStore {
  get(person_id: string): WorkHours;
  /**
   * The given hours replace the saved ones; fields left out aren't carried over from the earlier
   * value.
   */
  set(person_id: string, hours: Partial<WorkHours>): WorkHours;
}

export function createWorkHoursStore(files: FileOwner): WorkHoursStore {
  return byPerson(files, WORK_HOURS_FILE, normalizeWorkHours);
}

export function createInboxShowStore(files: FileOwner): WorkPreferencesPort["inboxShow"] {
  const saved = byPerson(files, INBOX_SHOW_FILE, resolveInboxShowPrefs);
  return {
    ...saved,
    // Must come after the spread, to replace the plain `set`. It merges the patch into the saved
    // choices, where the plain one would overwrite them.
    set: (person_id, patch) => saved.set(person_id, applyInboxShowPatch(saved.get(person_id), patch)),
  };
}

export function createWorkSettings(files: FileOwner): WorkPreferencesPort["settings"] {
  const file = files.openJsonFile(WORK_SETTINGS_FILE, {
    initial: DEFAULT_SETTINGS,
    // A file that holds only `handoff_days` still reads with `archive_idle_days` 30.
    parse: (json) => ({ ...DEFAULT_SETTINGS, ...WorkSettingsPatch.parse(json) }),
  });
  return {
    get: () => file.read(),
    set(patch) {
      file.write({ ...file.read(), ...patch });
      return file.read();
    },
  };
}

/** One JSON object by person id. `resolve` completes a value on every read and every write. */
function byPerson<Value>(files: FileOwner, name: string, resolve: (saved: unknown) => Value) {
  const file = files.openJsonFile<Record<string, unknown>>(name, {
    initial: {},
    parse(json) {
      if (!isRecord(json)) throw new Error("It must hold one JSON object, by person id.");
      return json;
    },
  });
  return {
    // Someone without an entry gets `resolve(undefined)`, so a resolver has to accept that and
    // supply defaults.
    get: (person_id: string): Value => resolve(file.read()[person_id]),
    set(person_id: string, given: unknown): Value {
      // Resolved before the write, so a value that the resolver rejects leaves the file as it was.
      const value = resolve(given);
      // The whole object is written back, with everyone else's entries copied from a fresh read.
      file.write({ ...file.read(), [person_id]: value });
      return value;
    },
  };
}
