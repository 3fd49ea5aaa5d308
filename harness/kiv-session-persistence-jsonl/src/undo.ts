/** Undoes what a failure has left half done, and then fails with it; with both, when that fails too. */
export async function undoAndFail(failure: unknown, undo: () => Promise<unknown>, message: string): Promise<never> {
  try {
    await undo();
  } catch (error) {
    throw new AggregateError([failure, error], message);
  }
  throw failure;
}
