export { applyHunks } from "./apply-hunks.ts";
export { parsePatch } from "./parse-patch.ts";
export { PatchMismatchError, PatchParseError } from "./patch-errors.ts";
export type { AddOperation, DeleteOperation, PatchHunk, PatchOperation, UpdateOperation } from "./patch-operation.ts";
export { seekSequence } from "./seek-sequence.ts";
