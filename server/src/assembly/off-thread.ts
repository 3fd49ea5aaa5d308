import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";

interface Call {
  module: string;
  name: string;
  input: unknown;
}

/**
 * Runs a function that `module` exports under its own name in a thread of its own. Copying a large store, or reading a
 * large workbook, has no pause in which the server could answer. Input and result have to be plain data.
 */
export async function offThread<Input, Result>(
  module: string,
  work: (input: Input) => Result,
  input: Input,
  signal?: AbortSignal,
  heapMegabytes?: number,
): Promise<Awaited<Result>> {
  signal?.throwIfAborted();
  const call: Call = { module, name: work.name, input };
  const resourceLimits = heapMegabytes === undefined ? {} : { maxOldGenerationSizeMb: heapMegabytes };
  // The options that the process was started with need not be valid for a thread.
  const worker = new Worker(new URL(import.meta.url), { workerData: { call }, execArgv: [], resourceLimits });
  const { promise, resolve, reject } = Promise.withResolvers<Awaited<Result>>();
  const abort = (): void => reject(signal?.reason);
  worker.once("message", resolve).once("error", reject);
  worker.once("exit", () => reject(new Error(`The thread of ${work.name} ended without an answer.`)));
  signal?.addEventListener("abort", abort);
  try {
    return await promise;
  } finally {
    signal?.removeEventListener("abort", abort);
    await worker.terminate();
  }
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
