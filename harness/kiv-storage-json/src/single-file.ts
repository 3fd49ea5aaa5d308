import { StorageError, type UnitDescriptor } from "@quorvane-ai/kiv-storage";
import { withFileLock } from "@quorvane-ai/kiv-util-fs";
import type { UnitFiles } from "./open-unit.ts";
import { readText } from "./read-text.ts";
import { parseUnit, serialize } from "./unit-document.ts";
import { applyChanges, copyOf, emptyState, type UnitState } from "./unit-state.ts";
import { writeAtomic } from "./write-atomic.ts";

/** Keeps a unit in one file, which is always written whole. */
export function singleFile(descriptor: UnitDescriptor, path: string): UnitFiles {
  /** What the file held when it was last read or written. */
  let known: string | undefined;

  const read = (text: string | undefined): UnitState => {
    if (text === undefined) return emptyState(descriptor);
    const unit = parseUnit(text, descriptor);
    if ("problem" in unit) {
      throw new StorageError("malformed-medium", `${path} ${unit.problem}; repair the file or move it away`);
    }
    return unit;
  };

  return {
    async load() {
      const text = await readText(path);
      // A text that can't be read must not count as known: the next write would replace it.
      const state = read(text);
      known = text;
      return state;
    },

    store: (state, changes) =>
      withFileLock(path, async () => {
        const current = await readText(path);
        // Another process may have written since.
        const next = current === known ? copyOf(state) : read(current);
        applyChanges(next, changes);
        const text = serialize(descriptor, next);
        await writeAtomic(path, text);
        known = text;
        return next;
      }),
  };
}
