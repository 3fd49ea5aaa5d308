/*
 * Keeps one switch per workspace and person in a JSON file, under keys such as `w1|p1`. A key that
 * isn't there counts as on, so nothing has to be stored for people who never touched the switch.
 */
import type { JsonFile, JsonFileForm } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";

/** Whether agents remember what a person didn't ask them to. It is on until that person switches it off. */
export interface AutoMemorySettings {
  get(workspace_id: string, person_id: string): boolean;
  set(workspace_id: string, person_id: string, enabled: boolean): boolean;
}

type Switches = Record<string, boolean>;

export const AUTO_MEMORY_SETTINGS_FORM: JsonFileForm<Switches> = {
  initial: {},
  parse(json) {
    if (!isRecord(json) || Array.isArray(json)) throw new Error("not an object");
    const isSwitch = (member: [string, unknown]): member is [string, boolean] => typeof member[1] === "boolean";
    // Members that aren't booleans are dropped, which puts those people back to on.
    return Object.fromEntries(Object.entries(json).filter(isSwitch));
  },
};

export function createAutoMemorySettings(file: JsonFile<Switches>): AutoMemorySettings {
  return {
    get: (workspace_id, person_id) => file.read()[`${workspace_id}|${person_id}`] ?? true,
    set(workspace_id, person_id, enabled) {
      // The whole object is written, so the spread is what keeps everybody else's switches.
      file.write({ ...file.read(), [`${workspace_id}|${person_id}`]: enabled });
      return enabled;
    },
  };
}
