export type PatchOperation = AddOperation | DeleteOperation | UpdateOperation;

interface FileOperation {
  readonly path: string;
  /** The line of the patch with the operation's header, counted from 1. */
  readonly lineNumber: number;
}

export interface AddOperation extends FileOperation {
  readonly kind: "add";
  readonly content: string;
}

export interface DeleteOperation extends FileOperation {
  readonly kind: "delete";
}

export interface UpdateOperation extends FileOperation {
  readonly kind: "update";
  readonly hunks: readonly PatchHunk[];
  /** The file's new path. */
  readonly moveTo?: string;
}

/** Consecutive lines, and what takes their place. */
export interface PatchHunk {
  /** Context and removed lines. */
  readonly oldLines: readonly string[];
  /** Context and added lines. */
  readonly newLines: readonly string[];
  /** Lines that come somewhere before the hunk, in this order. They tell equal places apart. */
  readonly anchors?: readonly string[];
  /** Whether the old lines are the last ones of the file. */
  readonly atEnd?: boolean;
}
