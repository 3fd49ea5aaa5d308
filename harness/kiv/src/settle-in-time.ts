/** Runs a clean-up on the way to a failure exit, and waits for it as long as that is reasonable. */
export async function settleInTime(cleanUp: () => unknown, timeoutMs: number): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise((resolve) => (timer = setTimeout(resolve, timeoutMs)));
  try {
    await Promise.race([Promise.resolve().then(cleanUp), timeout]);
  } catch {
    // The failure that is being reported counts, not what it left behind.
  } finally {
    clearTimeout(timer);
  }
}
