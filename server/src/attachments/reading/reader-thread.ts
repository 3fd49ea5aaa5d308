import { KnowledgeError } from "@plenvaro/knowledge";
import { isRecord, waitFor } from "@quorvane-ai/kiv-util-values";
import { offThread, THREAD_OUT_OF_MEMORY } from "../../assembly/off-thread.ts";

/** What a thread answers. An error would lose its class on the way back. */
export type Reading<Result> = { read: Result } | { refusal: string };

const MEGABYTES = 512;
/** Of one file. All others wait for it. */
const TIMEOUT_MS = 60_000;
const TOO_LARGE = "这份文件太大，读不完。拆成几份再传。";

/** One thread at a time, so that many uploads together take no more memory than one. */
let lastReading: Promise<unknown> = Promise.resolve();

/** A small file can unpack to minutes of work, so it is read in a thread with limits on time and memory. */
export async function readInThread<Input, Result>(
  module: string,
  read: (input: Input) => Promise<Reading<Result>>,
  input: Input,
  signal: AbortSignal,
): Promise<Result> {
  const reading = lastReading.then(() => withinLimits(module, read, input, signal));
  lastReading = reading.then(ignore, ignore);
  const answer = await waitFor(reading, signal);
  if ("refusal" in answer) throw new KnowledgeError("invalid_input", answer.refusal);
  return answer.read;
}

/** For the function that the thread runs. */
export async function readingOf<Result>(read: () => Result | Promise<Result>): Promise<Reading<Result>> {
  try {
    return { read: await read() };
  } catch (error) {
    if (error instanceof KnowledgeError) return { refusal: error.message };
    throw error;
  }
}

async function withinLimits<Input, Result>(
  module: string,
  read: (input: Input) => Promise<Reading<Result>>,
  input: Input,
  stopping: AbortSignal,
): Promise<Reading<Result>> {
  const deadline = AbortSignal.timeout(TIMEOUT_MS);
  const signal = AbortSignal.any([deadline, stopping]);
  try {
    return await offThread(module, read, input, signal, MEGABYTES);
  } catch (error) {
    const isOutOfMemory = isRecord(error) && error.code === THREAD_OUT_OF_MEMORY;
    if (deadline.aborted || isOutOfMemory) return { refusal: TOO_LARGE };
    throw error;
  }
}

/** The caller of that reading hears how it went. */
function ignore(): void {}
