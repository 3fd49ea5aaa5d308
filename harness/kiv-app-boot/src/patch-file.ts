/*
 * Reads, checks and edits the YAML files whose entries patch a profile's plugin rows. Text goes
 * through readYaml, then through the shape checks of parsePatchList, and the loading functions
 * finally turn relative plugin paths into file URLs. Editing skips that last step, so that paths
 * are written back as the person spelled them. Faults in reading or parsing surface as a BootError
 * with the code INVALID_PATCHES.
 */
import { readFileSync } from "node:fs";
import { dirname, isAbsolute, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { messageOf } from "@quorvane-ai/kiv-error";
import { withFileLock, writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { editYaml, type EntryPatch } from "@quorvane-ai/trellon-plugin-include";
import { entryListSchema, type EntryRow, isGroupRow } from "@quorvane-ai/trellon-plugin-loader";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { parseDocument, visit } from "yaml";
import { BIN_NAME, BootError } from "./boot-error.ts";

/** The patches of a file that somebody named: it has to exist. */
export function loadOverlayPatches(binName: string, file: string): EntryPatch[] {
  const patches = loadOptionalPatches(binName, file);
  if (patches) return patches;
  throw new BootError(binName, `failed to read patches ${file}: there is no such file`, "INVALID_PATCHES");
}

/** The patches of a file, or nothing when there is none. */
export function loadOptionalPatches(binName: string, file: string): EntryPatch[] | undefined {
  const text = readOptional(binName, file);
  return text === undefined ? undefined : anchorInsertedPluginNames(parsePatchList(binName, file, text), file);
}

/**
 * Checks only that each entry is a mapping and that its inserted rows are well formed; other
 * members pass unchecked. `label` just words the messages.
 */
export function parsePatchList(binName: string, file: string, content: string, label = "patches"): EntryPatch[] {
  let list: unknown;
  try {
    list = readYaml(content);
  } catch (error) {
    const message = `failed to parse ${label} ${file}: ${messageOf(error).trimEnd()}`;
    throw new BootError(binName, message, "INVALID_PATCHES", { cause: error });
  }
  // A file with nothing but comments changes nothing.
  if (list === null) return [];
  if (!Array.isArray(list)) {
    const message = `${label} ${file} must be a top-level YAML array of loader patch entries`;
    throw new BootError(binName, message, "INVALID_PATCHES");
  }
  for (const [index, patch] of list.entries()) {
    // Counts from one for the reader: index 0 is reported as "patches entry 1".
    const place = `${label} entry ${index + 1} in ${file}`;
    if (!isPlainRecord(patch)) {
      throw new BootError(binName, `${place} must be a mapping (a loader patch entry)`, "INVALID_PATCHES");
    }
    // A patch without `insert`, or with a null one, inserts nothing and passes.
    if (isRowList(patch["insert"] ?? [])) continue;
    throw new BootError(
      binName,
      `${place} must insert a list of rows, each with the name of its plugin`,
      "INVALID_PATCHES",
    );
  }
  return list as EntryPatch[];
}

function readYaml(content: string): unknown {
  const document = parseDocument(content, entryListSchema);
  // A tag that nothing knows is only a warning to the parser. It would leave an expression as a text.
  const [fault] = [...document.errors, ...document.warnings];
  // Only the first fault is thrown, and errors come before warnings.
  if (fault) throw fault;
  // A value that contained itself would send the recursive walks over group rows round without
  // end, so such an alias is refused before the document becomes plain data.
  visit(document, {
    Alias(_, alias, ancestors) {
      const anchored = alias.resolve(document);
      if (anchored && ancestors.includes(anchored)) throw new Error(`*${alias.source} stands inside of its own anchor`);
    },
  });
  return document.toJS();
}

function isRowList(value: unknown): value is EntryRow[] {
  return Array.isArray(value) && value.every(isRow);
}

function isRow(value: unknown): boolean {
  if (!isPlainRecord(value) || typeof value["name"] !== "string") return false;
  const row = value as unknown as EntryRow;
  // The rows of a group are checked in turn, to any depth. Other rows may have whatever config
  // they like.
  return !isGroupRow(row) || isRowList(row.config);
}

/** Makes the paths of inserted plugins independent of where the rows end up. */
export function anchorInsertedPluginNames(patches: EntryPatch[], file: string): EntryPatch[] {
  const anchor = (row: EntryRow): EntryRow => {
    const isPath = isAbsolute(row.name) || /^\.\.?\//.test(row.name);
    const name = isPath ? pathToFileURL(resolve(dirname(file), row.name)).href : row.name;
    return isGroupRow(row) ? { ...row, name, config: row.config.map(anchor) } : { ...row, name };
  };
  return patches.map((patch) => (patch.insert ? { ...patch, insert: patch.insert.map(anchor) } : patch));
}

/** Changes a patch file, a missing one too. `change` gets what it holds at that moment; comments and layout stay. */
export async function editPatchFile(file: string, change: (patches: EntryPatch[]) => EntryPatch[]): Promise<void> {
  // Reading and writing share one lock. Otherwise two edits could start from the same text, and
  // the later write would drop the earlier change.
  await withFileLock(file, async () => {
    const text = readOptional(BIN_NAME, file) ?? "";
    const before = parsePatchList(BIN_NAME, file, text);
    // `change` works on a clone, so it may alter its argument freely and `before` still describes
    // the text as it was.
    const edited = editYaml(text, before, change(structuredClone(before)));
    if (edited === undefined) {
      const message = `${file} repeats values by YAML anchors, so it can't be changed safely: write them out first`;
      throw new BootError(BIN_NAME, message, "INVALID_PATCHES");
    }
    // An edit that changes nothing writes nothing, so a missing file isn't created for it. The
    // modes keep a written file to its owner.
    if (edited !== text) await writeFileAtomic(file, edited, { mode: 0o600, dirMode: 0o700 });
  });
}

function readOptional(binName: string, file: string): string | undefined {
  try {
    return readFileSync(file, "utf8");
  } catch (error) {
    // Only a missing file counts as absent. Other failures, such as denied access, must not pass
    // for an empty list of patches.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw new BootError(binName, `failed to read patches ${file}: ${messageOf(error)}`, "INVALID_PATCHES", {
      cause: error,
    });
  }
}
