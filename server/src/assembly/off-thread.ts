import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";
import { HarnessError } from "@quorvane-ai/kiv-error";

/** The platform's own code for a heap that is full. */
export const THREAD_OUT_OF_MEMORY = "ERR_WORKER_OUT_OF_MEMORY";

const WATCH_MS = 250;

interface Call {
  module: string;
  name: string;
  input: unknown;
}

/**
 * Runs a function that `module` exports under its own name in a thread of its own. Copying a large store, or reading a
 * large workbook, has no pause in which the server could answer. Input and result have to be plain data.
 * `megabytes` limits its heap, and its buffers apart from that: above it, the error has the code `THREAD_OUT_OF_MEMORY`.
 */
export async function offThread<Input, Result>(
  module: string,
  work: (input: Input) => Result,
  input: Input,
  signal?: AbortSignal,
  megabytes?: number,
): Promise<Awaited<Result>> {
  signal?.throwIfAborted();
  const call: Call = { module, name: work.name, input };
  const resourceLimits = megabytes === undefined ? {} : { maxOldGenerationSizeMb: megabytes };
  // The options that the process was started with need not be valid for a thread.
  const worker = new Worker(new URL(import.meta.url), { workerData: { call }, execArgv: [], resourceLimits });
  const { promise, resolve, reject } = Promise.withResolvers<Awaited<Result>>();
  const abort = (): void => reject(signal?.reason);
  worker.once("message", resolve).once("error", reject);
  worker.once("exit", () => reject(new Error(`The thread of ${work.name} ended without an answer.`)));
  signal?.addEventListener("abort", abort);
  const watch = megabytes === undefined ? undefined : watchBuffers(worker, megabytes, reject);
  try {
    return await promise;
  } finally {
    clearInterval(watch);
    signal?.removeEventListener("abort", abort);
    await worker.terminate();
  }
}

/** The platform limits only the heap, and a file of a megabyte can unpack to gigabytes of buffers. */
function watchBuffers(worker: Worker, megabytes: number, refuse: (error: Error) => void): NodeJS.Timeout {
  const look = async (): Promise<void> => {
    const { external_memory } = await worker.getHeapStatistics();
    if (external_memory > megabytes * 1024 * 1024) {
      refuse(new HarnessError("The thread's buffers take too much memory.", THREAD_OUT_OF_MEMORY));
    }
  };
  // A thread that has ended can't be asked, and has answered by then.
  return setInterval(() => void look().catch(() => undefined), WATCH_MS);
}

async function answer({ module, name, input }: Call): Promise<void> {
  const exported = (await import(module)) as Record<string, (input: unknown) => unknown>;
  const work = exported[name];
  if (!work) throw new Error(`${module} doesn't export ${name}.`);
  parentPort?.postMessage(await work(input));
}

const call = isMainThread ? undefined : (workerData as { call?: Call } | undefined)?.call;
// Not awaited: the module imports this one. A rejection becomes the thread's "error".
if (call) void answer(call);
