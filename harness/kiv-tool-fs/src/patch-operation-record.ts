import { HarnessError } from "@quorvane-ai/kiv-error";
import type { PatchOperation } from "@quorvane-ai/kiv-fs-patch";
import { toolErrorMessage } from "@quorvane-ai/kiv-tools";

/** One operation of a patch, as it is reported. */
export interface OperationRecord {
  /** Counted from 0. */
  readonly index: number;
  readonly kind: "add" | "update" | "delete" | "move";
  readonly path: string;
  readonly destination?: string;
  /** The line of the patch where the operation starts. */
  readonly patchLine: number;
}

export interface Failure {
  readonly code: string;
  readonly message: string;
}

/** An operation and why it can't be done. */
export interface Refusal extends OperationRecord, Failure {}

export function recordOf(operation: PatchOperation, index: number): OperationRecord {
  const { kind, path, lineNumber: patchLine } = operation;
  if (kind !== "update" || operation.moveTo === undefined) return { index, kind, path, patchLine };
  return { index, kind: "move", path, destination: operation.moveTo, patchLine };
}

export function failureOf(error: unknown): Failure {
  return { code: error instanceof HarnessError ? error.code : "FS_IO_ERROR", message: toolErrorMessage(error) };
}

/** The whole patch is refused, and no file has changed. */
export class PatchRejectedError extends HarnessError {
  constructor(refusals: readonly [Refusal, ...Refusal[]]) {
    const problems = refusals.map(
      ({ index, kind, path, patchLine, message }) =>
        `- operation ${index + 1} (${kind} ${path}, patch line ${patchLine}): ${message}`,
    );
    const heading = `Patch rejected before any change (${refusals.length} problems):`;
    super([heading, ...problems].join("\n"), refusals[0].code);
  }
}
