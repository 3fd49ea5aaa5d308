import { isPromiseLike } from "@quorvane-ai/kiv-util-values/guards";
import { composeError, type RegistrationTrace } from "./failure-trace.ts";

/** Undoes something. What it returns is waited for and otherwise ignored. */
export type Disposer = () => unknown;

type Yielded = Disposer | null | undefined | void;

/** What a plugin or an effect hands back: disposers, now or later, one or a sequence. */
export type EffectResult =
  | Yielded
  | PromiseLike<Yielded>
  | Iterable<Yielded, Yielded, undefined>
  | AsyncIterable<Yielded, Yielded, undefined>;

/** One run of a body: who gets its disposers, and whether they are still wanted. */
export interface Runner {
  readonly trace: RegistrationTrace;
  collect(disposer: Disposer): void;
  /** Asked before each value of an asynchronous sequence. */
  isCurrent(): boolean;
}

/** Runs the body and collects its disposers. Answers with a promise when some of them come later. */
export function runEffect(body: () => EffectResult, runner: Runner): Promise<void> | undefined {
  const result = composeError(body, runner.trace);
  if (typeof result !== "object" || result === null) collect(result, runner);
  else if (isPromiseLike(result)) return collectLater(result, runner);
  else if (Symbol.iterator in result) collectSequence(result[Symbol.iterator](), runner);
  else if (Symbol.asyncIterator in result) return collectAsyncSequence(result[Symbol.asyncIterator](), runner);
  else throw invalidEffect(runner);
  return undefined;
}

async function collectLater(result: PromiseLike<Yielded>, runner: Runner): Promise<void> {
  collect(await result, runner);
}

function collectSequence(values: Iterator<Yielded, Yielded, undefined>, runner: Runner): void {
  for (;;) {
    const { done, value } = composeError(() => values.next(), runner.trace);
    collect(value, runner);
    if (done) return;
  }
}

async function collectAsyncSequence(values: AsyncIterator<Yielded, Yielded, undefined>, runner: Runner): Promise<void> {
  await Promise.resolve();
  while (runner.isCurrent()) {
    const { done, value } = await composeError(() => values.next(), runner.trace);
    collect(value, runner);
    if (done) return;
  }
  // Lets the abandoned sequence leave its `finally` blocks.
  await composeError(() => values.return?.(), runner.trace);
}

function collect(value: unknown, runner: Runner): void {
  if (typeof value === "function") runner.collect(value as Disposer);
  else if (value !== undefined && value !== null) throw invalidEffect(runner);
}

function invalidEffect({ trace }: Runner): unknown {
  try {
    return composeError(() => {
      throw new TypeError("Invalid effect");
    }, trace);
  } catch (error) {
    return error;
  }
}
