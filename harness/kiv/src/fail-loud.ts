import { inspect } from "node:util";

const FAIL_LOUD_RELEASE_TIMEOUT_MS = 5_000;

export interface FailLoudOptions {
  /** Whether somebody else tells about this reason already. */
  readonly isReported?: (reason: unknown) => boolean;
  /** Runs before the process ends, as long as it doesn't take too long. */
  readonly release?: () => unknown;
  /** Takes secrets out of the message. */
  readonly redact?: (text: string) => string;
}

type GuardedProcess = Pick<NodeJS.Process, "on" | "off" | "exit"> & { stderr: Pick<NodeJS.WriteStream, "write"> };

/** Ends the process with one message when a failure reaches nobody. Returns the way to take the guard away. */
export function installFailLoud(
  binName: string,
  proc: GuardedProcess = process,
  { isReported, release, redact = (text) => text }: FailLoudOptions = {},
): () => void {
  let isExiting = false;
  const fail = (label: string, failure: unknown): void => {
    if (isExiting) return;
    isExiting = true;
    const rendering = inspect(failure, { depth: 4, maxArrayLength: 50 });
    proc.stderr.write(redact(`${binName}: ${label}: ${rendering}\n`));
    if (release) void releaseInTime(release).then(() => proc.exit(1));
    else proc.exit(1);
  };
  const onRejection = (reason: unknown): void => {
    if (!isReported?.(reason)) fail("fatal load failure", reason);
  };
  const onException = (error: unknown): void => fail("fatal uncaught exception", error);
  proc.on("unhandledRejection", onRejection);
  proc.on("uncaughtException", onException);
  return () => {
    proc.off("unhandledRejection", onRejection);
    proc.off("uncaughtException", onException);
  };
}

async function releaseInTime(release: () => unknown): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise((resolve) => (timer = setTimeout(resolve, FAIL_LOUD_RELEASE_TIMEOUT_MS)));
  try {
    await Promise.race([Promise.resolve().then(release), timeout]);
  } catch {
    // The failure that is being reported counts, not what it left behind.
  } finally {
    clearTimeout(timer);
  }
}
