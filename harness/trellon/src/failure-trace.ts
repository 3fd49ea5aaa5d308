/** Where a plugin or an effect was registered. The text is only made when something fails. */
export interface RegistrationTrace {
  readonly stack?: string | undefined;
}

const frameworkDirectory = import.meta.url.slice(0, import.meta.url.lastIndexOf("/") + 1);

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

export function isPromiseLike(value: unknown): value is PromiseLike<unknown> {
  return typeof value === "object" && value !== null && "then" in value && typeof value.then === "function";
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
    failure.stack = [`Error: ${failure.message}`, ...registrationFrames(trace)].join("\n");
    return failure;
  }
  const lines = error.stack?.split("\n") ?? [];
  let end = lines.findIndex((line) => isFrame(line) && line.includes(import.meta.url));
  if (end < 0) return error;
  while (end > 0 && isFrame(lines[end - 1]) && lines[end - 1]?.includes("<anonymous>")) end -= 1;
  // A frozen error keeps the trace it has.
  Reflect.set(error, "stack", [...lines.slice(0, end), ...registrationFrames(trace)].join("\n"));
  return error;
}

function registrationFrames(trace: RegistrationTrace): string[] {
  const frames = trace.stack?.split("\n").filter(isFrame) ?? [];
  const first = frames.findIndex((line) => !line.includes(frameworkDirectory));
  return first < 0 ? [] : frames.slice(first);
}

function isFrame(line: string | undefined): boolean {
  return line !== undefined && /^\s+at /.test(line);
}

/** Lets an error's trace begin at the code that used the framework wrongly. */
export function withoutFrameworkFrames(error: Error): Error {
  error.stack = [String(error), ...registrationFrames(error)].join("\n");
  return error;
}
