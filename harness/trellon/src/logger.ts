import { format, inspect } from "node:util";
import { errorText } from "./error-text.ts";

/** Shows debug lines too, and errors whole. */
const isDebugging = Boolean(process.env["TRELLON_DEBUG"]);

type LogMethod = (message: unknown, ...values: unknown[]) => void;

/** Takes a printf-style text (`%s`, `%d`, `%o`, `%C` for a name or id) with its values, or an error alone. */
export interface Logger {
  debug: LogMethod;
  info: LogMethod;
  warn: LogMethod;
  error: LogMethod;
}

/** Writes lines to standard error, because standard output belongs to the program's result. */
export function createLogger(): Logger {
  const writer =
    (level: string): LogMethod =>
    (message, ...values) => {
      process.stderr.write(`${level}: ${formatLog(message, values)}\n`);
    };
  return {
    debug: isDebugging ? writer("debug") : () => undefined,
    info: writer("info"),
    warn: writer("warn"),
    error: writer("error"),
  };
}

/** The text of a log call. A value that can't be printed must not fail the code that logs it. */
export function formatLog(message: unknown, values: unknown[]): string {
  try {
    const [first, ...others] = [message, ...values].map((value) => (value instanceof Error ? forPeople(value) : value));
    return format(typeof first === "string" ? first.replaceAll("%C", "%s") : first, ...others);
  } catch {
    return `${typeof message === "string" ? message : "something"} (what belongs to it can't be printed)`;
  }
}

/** Prints the same wherever the error stands: alone, at a placeholder or behind the text. */
function forPeople(error: Error): object {
  return isDebugging ? error : { [inspect.custom]: () => errorText(error) };
}
