import type { JsonFileForm } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";

/** Writing this file is what switches the backends, so a kill leaves either the old ones in use or the new. */
export interface StorageState {
  version: 1;
  /** The row of the secret store that names the backends in use. Without it they are those of the data directory. */
  in_use?: string;
  previous_backend_readonly_until?: string;
  /** Marks the copy of a move that hasn't been finished, which the next attempt may replace. */
  unfinished_move?: string;
}

export const STATE_FORM: JsonFileForm<StorageState> = {
  initial: { version: 1 },
  parse(json) {
    if (!isRecord(json) || json.version !== 1) throw new Error("not a state of the storage");
    const state: StorageState = { version: 1 };
    for (const name of ["in_use", "previous_backend_readonly_until", "unfinished_move"] as const) {
      if (typeof json[name] === "string") state[name] = json[name];
    }
    return state;
  },
};
