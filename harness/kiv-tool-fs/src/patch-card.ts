/*
 * Turns the text of a patch into a diff card, from the patch alone and without reading the files
 * it names.
 */
import { parsePatch, PatchParseError, type PatchOperation } from "@quorvane-ai/kiv-fs-patch";
import type { FileDiff, ToolCallCard } from "@quorvane-ai/kiv-tools";

/** Shows what a patch is about to do. Nothing while its text is no patch. */
export function presentPatch(patch: string): ToolCallCard | undefined {
  try {
    const operations = parsePatch(patch);
    // Paths are counted once: an update of a.ts and a move of a.ts to b.ts make 2 files, not 3.
    const paths = [...new Set(operations.flatMap(pathsOf))];
    return {
      card: "diff",
      title: `Apply patch (${paths.length} ${paths.length === 1 ? "file" : "files"})`,
      diffs: operations.flatMap(diffOf),
      locations: paths.map((path) => ({ path })),
    };
  } catch (error) {
    if (error instanceof PatchParseError) return undefined;
    throw error;
  }
}

function pathsOf(operation: PatchOperation): string[] {
  const isMove = operation.kind === "update" && operation.moveTo !== undefined;
  return isMove ? [operation.path, operation.moveTo] : [operation.path];
}

function diffOf(operation: PatchOperation): FileDiff[] {
  const { path } = operation;
  if (operation.kind === "add") return [{ path, oldText: null, newText: operation.content }];
  // The patch doesn't carry the text of a deleted file, so there is no diff. Its path still
  // appears among the locations.
  if (operation.kind === "delete") return [];
  const oldText = operation.hunks.flatMap(({ oldLines }) => oldLines).join("\n");
  const newText = operation.hunks.flatMap(({ newLines }) => newLines).join("\n");
  // Hunks that only add lines have no old text, which is shown as null.
  return [{ path, oldText: oldText === "" ? null : oldText, newText }];
}
