/**
 * Ends the program as a failure when what it has to say reaches nobody: without a listener, the runtime would end it at
 * once and with a trace. Who writes and listens for errors itself takes care of them.
 */
export function guardOutput(end: (status: number) => void): void {
  process.stdout.on("error", (error: NodeJS.ErrnoException) => {
    if (process.stdout.listenerCount("error") > 1) return;
    // `kiv … | head` has read all it wanted.
    if (error.code !== "EPIPE") process.stderr.write(`kiv: can't write to standard output: ${error.message}\n`);
    end(1);
  });
  // There is nobody left to tell, and no message is worth the work in progress.
  process.stderr.on("error", () => undefined);
}
