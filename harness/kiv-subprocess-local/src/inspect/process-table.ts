import type { ProcessIdentity, ProcessSnapshot } from "./inspector.ts";

export interface ProcessRow extends ProcessIdentity {
  readonly parentPid: number;
  /** Absent where the platform doesn't list it. */
  readonly session?: number;
  /** A zombie: ended, and not yet reaped. */
  readonly quiescent?: boolean;
}

/** The process and its descendants, each descendant before its parent. */
export function processTree<Row extends { readonly pid: number; readonly parentPid: number }>(
  rows: readonly Row[],
  rootPid: number,
): Row[] {
  const children = Map.groupBy(rows, (row) => row.parentPid);
  // Rows are read one after another, so a pid that is reused meanwhile can make a cycle.
  const visited = new Set<number>();
  const tree: Row[] = [];
  const visit = (row: Row): void => {
    if (visited.has(row.pid)) return;
    visited.add(row.pid);
    for (const child of children.get(row.pid) ?? []) visit(child);
    tree.push(row);
  };
  const root = rows.find((row) => row.pid === rootPid);
  if (root) visit(root);
  return tree;
}

export class PosixProcessSnapshot implements ProcessSnapshot {
  /** False when a line of the table was not understood. */
  readonly complete: boolean;
  private readonly rows: readonly ProcessRow[];

  constructor(rows: readonly ProcessRow[], complete = true) {
    this.rows = rows;
    this.complete = complete;
  }

  tree(rootPid: number): ProcessIdentity[] {
    return processTree(this.rows, rootPid).map(identityOf);
  }

  session(sessionId: number): ProcessIdentity[] {
    return this.rows.filter((row) => row.session === sessionId).map(identityOf);
  }

  alive({ pid, started }: ProcessIdentity): boolean {
    return this.rows.some((row) => row.pid === pid && row.started === started && !row.quiescent);
  }
}

function identityOf({ pid, started }: ProcessIdentity): ProcessIdentity {
  return { pid, started };
}
