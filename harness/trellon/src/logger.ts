import { format } from "node:util";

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
    debug: process.env["TRELLON_DEBUG"] ? writer("debug") : () => undefined,
    info: writer("info"),
    warn: writer("warn"),
    error: writer("error"),
  };
}

/** The text of a log call. A value that can't be printed must not fail the code that logs it. */
export function formatLog(message: unknown, values: unknown[]): string {
  try {
    return format(typeof message === "string" ? message.replaceAll("%C", "%s") : message, ...values);
  } catch (error) {
    return `${String(message)} (its values can't be printed: ${error instanceof Error ? error.message : "unknown"})`;
  }
}
