/*
 * Helps providers whose children run outside this process's own agents. One function turns an
 * attempt, however it ends, into a result, and another wraps a subprocess in a handle that can be
 * disposed of. Both take the run's abort listener off its signal, and diagnostics are cut to a
 * fixed size in bytes.
 */
import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import { trimTrailingPartialUtf8 } from "@quorvane-ai/kiv-output-retention";
import type { ExternalRun, SubagentResult } from "./provider.ts";

export const MAX_SUBAGENT_DIAGNOSTIC_BYTES = 4096;
export const DIAGNOSTIC_TRUNCATION_SUFFIX = "\n[diagnostic truncated]";

export function limitSubagentDiagnostic(diagnostic: string): string {
  const bytes = Buffer.from(diagnostic);
  if (bytes.length <= MAX_SUBAGENT_DIAGNOSTIC_BYTES) return diagnostic;
  // The suffix takes 23 bytes, so 4073 remain for the text and the whole stays within 4096.
  const room = MAX_SUBAGENT_DIAGNOSTIC_BYTES - Buffer.byteLength(DIAGNOSTIC_TRUNCATION_SUFFIX);
  // The cut may fall inside a character of several bytes. Its partial bytes are dropped, or they
  // would decode to a replacement character.
  return Buffer.from(trimTrailingPartialUtf8(bytes.subarray(0, room))).toString() + DIAGNOSTIC_TRUNCATION_SUFFIX;
}

/** The listener that a back end has put on the signal of its run. */
interface AbortListener {
  readonly signal: AbortSignal;
  readonly onAbort: () => void;
}

export interface RunAttempt extends AbortListener {
  readonly attempt: () => Promise<SubagentResult>;
  readonly cancelled: () => boolean;
  /** What the run has put out so far. */
  readonly collectOutput: () => readonly ContentBlock[];
  readonly collectDiagnostic?: () => string | undefined;
  readonly onError?: (error: Error, stopReason: "error") => void;
}

/** For providers of external runs: whatever becomes of the attempt is a result. */
export async function settleRunResult(run: RunAttempt): Promise<SubagentResult> {
  const aborted = (): SubagentResult => ({ output: run.collectOutput(), stopReason: "aborted" });
  try {
    const { diagnostic, ...result } = await run.attempt();
    // Cancellation wins even over an attempt that succeeded: its result gives way to the output so
    // far, without a diagnostic.
    return run.cancelled() ? aborted() : withDiagnostic(result, diagnostic);
  } catch (failure) {
    if (run.cancelled()) return aborted();
    try {
      // A thrown value that is no Error is wrapped, so the callback can rely on getting one.
      run.onError?.(Error.isError(failure) ? failure : new Error(String(failure)), "error");
    } catch {
      // The run's own failure is the one to report.
    }
    return withDiagnostic({ output: run.collectOutput(), stopReason: "error" }, run.collectDiagnostic?.());
  } finally {
    // Removal works only with the same function that was added, which is why the run carries it
    // along.
    run.signal.removeEventListener("abort", run.onAbort);
  }
}

export interface SubprocessRun extends AbortListener, Pick<ExternalRun, "id" | "result"> {
  readonly requestCancel: () => void;
  readonly teardown: () => Promise<void>;
}

export function subprocessRunHandle(run: SubprocessRun): ExternalRun {
  let disposal: Promise<void> | undefined;
  const dispose = async (): Promise<void> => {
    // The listener goes first, so an abort during the teardown no longer triggers it.
    run.signal.removeEventListener("abort", run.onAbort);
    run.requestCancel();
    await run.teardown();
  };
  // Repeated calls share the first promise, and with it a failure, so the teardown runs once.
  return { id: run.id, result: run.result, dispose: () => (disposal ??= dispose()) };
}

function withDiagnostic(result: SubagentResult, diagnostic: string | undefined): SubagentResult {
  // An empty diagnostic counts as none.
  return diagnostic ? { ...result, diagnostic: limitSubagentDiagnostic(diagnostic) } : result;
}
