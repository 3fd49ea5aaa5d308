import { isPromiseLike } from "@quorvane-ai/kiv-util-values/guards";

/** Where a plugin or an effect was registered. The text is only made when something fails. */
export interface RegistrationTrace {
  readonly stack?: string | undefined;
}

const frameworkDirectory = import.meta.url.slice(0, import.meta.url.lastIndexOf("/") + 1);
/** Where the runtime and the framework's packages, this one and those named after it, are at work. */
const internalPlace = new RegExp(
  `\\bnode:|${RegExp.escape(new URL("..", import.meta.url).href.slice(0, -1))}[\\w-]*/src/`,
);

export function registrationTrace(label: string): RegistrationTrace {
  return new Error(label);
}

/**
 * Runs a body of somebody's plugin. When it fails, the failure's trace shows that code's own frames and then the place
 * where it was registered, instead of the framework's frames in between.
 */
export function composeError<T>(body: () => T, trace: RegistrationTrace): T {
  try {
    const result = body();
    return isPromiseLike(result) ? (settleComposed(result, trace) as T) : result;
  } catch (error) {
    throw composeFailure(error, trace);
  }
}

/** Awaiting here, rather than chaining, puts a frame of this file into the trace of what fails later. */
async function settleComposed(result: PromiseLike<unknown>, trace: RegistrationTrace): Promise<unknown> {
  try {
    return await result;
  } catch (error) {
    throw composeFailure(error, trace);
  }
}

function composeFailure(error: unknown, trace: RegistrationTrace): unknown {
  if (!(error instanceof Error)) {
    const failure = new Error(String(error), { cause: error });
    failure.stack = [`Error: ${failure.message}`, ...registrationLines(trace)].join("\n");
    return failure;
  }
  const lines = error.stack?.split("\n") ?? [];
  let end = lines.findIndex((line) => isFrame(line) && line.includes(import.meta.url));
  if (end < 0) return error;
  while (isBetween(lines[end - 1])) end -= 1;
  // A frozen error keeps the trace it has.
  Reflect.set(error, "stack", [...lines.slice(0, end), ...registrationLines(trace)].join("\n"));
  return error;
}

function registrationLines({ stack = "" }: RegistrationTrace): string[] {
  const [label = ""] = stack.split("\n", 1);
  const frames = foreignFrames(stack);
  // What the loader applies has no place in anybody's code.
  return frames.length === 0 ? [] : [`    in ${label.replace(/^Error: /, "")}, registered`, ...frames];
}

/** The lines of a trace that lead to places in somebody's own code. */
export function foreignFrames(stack: string): string[] {
  return stack.split("\n").filter((line) => /^\s+(?:at .*:\d+\)?|in .*)$/.test(line) && !internalPlace.test(line));
}

/** Whether a frame shows how the framework reached the body: its own code, or the runtime's on the way. */
function isBetween(line: string | undefined): boolean {
  return line !== undefined && isFrame(line) && (line.includes("<anonymous>") || line.includes(frameworkDirectory));
}

function isFrame(line: string): boolean {
  return /^\s+at /.test(line);
}

/** Lets an error's trace begin at the code that used the framework wrongly. */
export function withoutFrameworkFrames(error: Error): Error {
  error.stack = [String(error), ...foreignFrames(error.stack ?? "")].join("\n");
  return error;
}
