import { format } from "node:util";
import type { Logger } from "@quorvane-ai/trellon";

const LEVELS = ["debug", "info", "warn", "error"] as const;

export interface StartupLog {
  readonly logger: Logger;
  /** What was logged so far. */
  lines(): string[];
  /** Passes everything on, from now on at once. Lines about something that has been reported already are left out. */
  release(isReported?: (value: unknown) => boolean): void;
}

/** Holds log lines back until it is known how the start went: a failed one is reported in one piece, with them in the report. */
export function createStartupLog(target: Logger): StartupLog {
  const held: { level: keyof Logger; message: unknown; values: unknown[] }[] = [];
  let isReleased = false;
  const writer =
    (level: keyof Logger) =>
    (message: unknown, ...values: unknown[]): void => {
      if (isReleased) target[level](message, ...values);
      else held.push({ level, message, values });
    };
  return {
    logger: Object.fromEntries(LEVELS.map((level) => [level, writer(level)])) as unknown as Logger,
    lines: () =>
      held.map(({ level, message, values }) => {
        const text = typeof message === "string" ? message.replaceAll("%C", "%s") : message;
        return `${level}: ${format(text, ...values)}`;
      }),
    release(isReported = () => false) {
      if (isReleased) return;
      isReleased = true;
      for (const { level, message, values } of held) if (!values.some(isReported)) target[level](message, ...values);
    },
  };
}
