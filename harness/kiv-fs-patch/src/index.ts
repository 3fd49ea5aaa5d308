export { applyHunks } from "./apply-hunks.ts";
export { boundedDiff } from "./bounded-diff.ts";
export { parsePatch } from "./parse-patch.ts";
export { PatchMismatchError, PatchParseError } from "./patch-errors.ts";
export type { AddOperation, DeleteOperation, PatchHunk, PatchOperation, UpdateOperation } from "./patch-operation.ts";
