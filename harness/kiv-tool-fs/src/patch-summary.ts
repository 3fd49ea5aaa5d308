/*
 * Turns the outcomes of a patch into one text. Without a failure it lists the changes; otherwise
 * it leads with the failed operation and still lists the changes made before it, since they stay.
 */
import type { OperationRecord } from "./patch-operation-record.ts";

/** What the summary needs of an outcome. */
interface Outcome extends OperationRecord {
  readonly status: "completed" | "failed" | "skipped";
  readonly message?: string;
}

/** Tells the model what became of each operation. */
export function renderOutcomes(operations: readonly Outcome[]): string {
  const completed = operations.filter(({ status }) => status === "completed");
  const failed = operations.find(({ status }) => status === "failed");
  const done = summaryOf(completed).join("\n");
  if (!failed) return `Patch applied:\n${done}`;
  // The 1 is the failed operation: of 5 with 2 completed, 2 were skipped.
  const skipped = operations.length - completed.length - 1;
  return [
    `Patch stopped at operation ${failed.index + 1} (${failed.kind} ${failed.path}): ${failed.message}`,
    `Operations after it that were not begun: ${skipped}. These changes stay:`,
    done,
  ].join("\n");
}

/** Additions first, then updates and moves, then deletions. */
function summaryOf(completed: readonly OperationRecord[]): string[] {
  // A move is listed by its destination alone: a.ts moved to b.ts gives "M b.ts".
  const linesOf = (letter: string, kinds: readonly OperationRecord["kind"][]): string[] =>
    completed
      .filter(({ kind }) => kinds.includes(kind))
      .map(({ path, destination }) => `${letter} ${destination ?? path}`);
  return [...linesOf("A", ["add"]), ...linesOf("M", ["update", "move"]), ...linesOf("D", ["delete"])];
}
