import { inspect } from "node:util";
import { settleInTime } from "./settle-in-time.ts";

const FAIL_LOUD_RELEASE_TIMEOUT_MS = 5_000;

export interface FailLoudOptions {
  /** Whether somebody else tells about this reason already. */
  readonly isReported?: (reason: unknown) => boolean;
  /** Takes secrets out of the message. */
  readonly redact?: (text: string) => string;
}

type GuardedProcess = Pick<NodeJS.Process, "on" | "off" | "exit"> & { stderr: Pick<NodeJS.WriteStream, "write"> };

/**
 * Ends the process with one message when a failure reaches nobody. `release` runs before, as long as it doesn't take too
 * long. Returns the way to take the guard away.
 */
export function installFailLoud(
  binName: string,
  proc: GuardedProcess = process,
  release?: () => unknown,
  { isReported, redact = (text) => text }: FailLoudOptions = {},
): () => void {
  let isExiting = false;
  const fail = (label: string, failure: unknown): void => {
    if (isExiting) return;
    isExiting = true;
    const rendering = inspect(failure, { depth: 4, maxArrayLength: 50 });
    proc.stderr.write(redact(`${binName}: ${label}: ${rendering}\n`));
    if (release) void settleInTime(release, FAIL_LOUD_RELEASE_TIMEOUT_MS).then(() => proc.exit(1));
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
